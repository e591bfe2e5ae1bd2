/*
 * Serves the desktop configuration at `/configurations/desktop`, without passing it any props.
 */
import { DesktopConfigurationPage } from '@/src/components/settings/configuration/desktop-configuration';

export default function Page() {
  return <DesktopConfigurationPage />;
}
