import { BrowserConfigurationPage } from '@/src/components/configuration/browser-configuration';

export default function Page() {
  return <BrowserConfigurationPage />;
}
