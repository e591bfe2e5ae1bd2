/*
 * Serves the general settings at `/settings/general`, inside the settings frame.
 */
import { GeneralSettings } from '@/src/components/settings/general-settings';

export default function Page() {
  return <GeneralSettings />;
}
