/*
 * Serves the terminal configuration at `/configurations/terminal`, without passing it any props.
 */
import { TerminalConfigurationPage } from '@/src/components/settings/configuration/terminal-configuration';

export default function Page() {
  return <TerminalConfigurationPage />;
}
