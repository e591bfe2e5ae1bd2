/*
 * Serves the workspace agents page at `/workspace/agents`, without passing it any props.
 */
import { WorkspaceAgentsPage } from '@/src/components/workspace/workspace-agents-page';

export default function Page() {
  return <WorkspaceAgentsPage />;
}
