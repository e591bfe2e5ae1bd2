/*
 * Serves the desktop agent test at `/ai-agent`, inside the settings layout.
 */
import { DesktopAgentTest } from '@/src/components/settings/configuration/desktop-agent-test';

export default function Page() {
  return <DesktopAgentTest />;
}
