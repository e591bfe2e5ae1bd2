import { CloudTaskPage } from '@/src/components/ai-tasks/cloud-task-page';
import { BrimletHome } from '@/src/components/home/brimlet-home';

export default async function Page({ searchParams }: { searchParams: Promise<{ taskId?: string }> }) {
  const { taskId } = await searchParams;
  return taskId ? <CloudTaskPage taskId={taskId} /> : <BrimletHome initialDestination="computer" />;
}
