/*
 * Serves the credits usage page at `/settings/credits`, inside the settings frame.
 */
import { CreditsUsagePage } from '@/src/components/usage/credits-usage-page';

export default function Page() {
  return <CreditsUsagePage />;
}
