/*
 * Serves the agents page at `/quarn/agents`, without passing it any props.
 */
import { AgentsPage } from '@/src/components/team/org-chart';

export default function Page() {
  return <AgentsPage />;
}
