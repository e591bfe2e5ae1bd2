/*
 * Shows one AI task when the address names a `taskId`, else the home screen with `computer`
 * chosen. An empty `?taskId=` counts as none.
 */
import { AiTaskPage } from '@/src/components/ai-tasks/ai-task-page';
import { BrimletHome } from '@/src/components/home/brimlet-home';
import { WithProject } from '@/src/components/shell/with-project';

export default async function Page({ searchParams }: { searchParams: Promise<{ taskId?: string }> }) {
  const { taskId } = await searchParams;
  return (
    <WithProject>
      {taskId ? <AiTaskPage taskId={taskId} /> : <BrimletHome initialDestination="computer" />}
    </WithProject>
  );
}
