/*
 * Serves the browser configuration at `/configurations/browser`, without passing it any props.
 */
import { BrowserConfigurationPage } from '@/src/components/settings/configuration/browser-configuration';

export default function Page() {
  return <BrowserConfigurationPage />;
}
