/*
 * Renders the shared request page for `automation`, with `/quarn/workflow` as its alternative.
 */
import { RequestPage } from '@/src/components/home/request-page';

export default function Page() {
  return <RequestPage destination="automation" otherwise="/quarn/workflow" />;
}
