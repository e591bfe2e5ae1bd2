import { AgentToolsPage } from '@/src/components/shell/agent-tools-page';

export default function Page() {
  return <AgentToolsPage />;
}
