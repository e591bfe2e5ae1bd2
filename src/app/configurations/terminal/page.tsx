import { TerminalConfigurationPage } from '@/src/components/configuration/terminal-configuration';

export default function Page() {
  return <TerminalConfigurationPage />;
}
