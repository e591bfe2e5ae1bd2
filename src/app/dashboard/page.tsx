import { AiTaskPage } from '@/src/components/ai-tasks/ai-task-page';
import { BrimletHome } from '@/src/components/home/brimlet-home';

export default async function Page({ searchParams }: { searchParams: Promise<{ taskId?: string }> }) {
  const { taskId } = await searchParams;
  return taskId ? <AiTaskPage taskId={taskId} /> : <BrimletHome initialDestination="computer" />;
}
