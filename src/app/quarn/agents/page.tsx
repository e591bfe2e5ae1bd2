import { AgentsPage } from '@/src/components/agents/org-chart';

export default function Page() {
  return <AgentsPage />;
}
