import { BrimletHome } from '@/src/components/home/brimlet-home';
import { CloudTaskPage } from '@/src/components/tasks/cloud/cloud-task-page';

export default async function Page({ searchParams }: { searchParams: Promise<{ taskId?: string }> }) {
  const { taskId } = await searchParams;
  return taskId ? <CloudTaskPage taskId={taskId} /> : <BrimletHome initialDestination="computer" />;
}
