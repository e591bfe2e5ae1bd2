/*
 * Serves the infrastructure usage page at `/settings/infra-usage`, inside the settings frame.
 */
import { InfraUsagePage } from '@/src/components/settings/infra-usage';

export default function Page() {
  return <InfraUsagePage />;
}
