import { SubagentConsole } from '@/src/components/console/subagent-console';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <SubagentConsole {...(await params)} />;
}
