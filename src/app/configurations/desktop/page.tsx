import { DesktopConfigurationPage } from '@/src/components/configuration/desktop-configuration';

export default function Page() {
  return <DesktopConfigurationPage />;
}
