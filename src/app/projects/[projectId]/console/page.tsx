import { SubagentConsole } from '@/src/components/console/project-console';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <SubagentConsole {...(await params)} />;
}
