/*
 * Serves the agent tools page at `/settings/agent-tools`, inside the settings frame.
 */
import { AgentToolsPage } from '@/src/components/settings/agent-tools-page';

export default function Page() {
  return <AgentToolsPage />;
}
