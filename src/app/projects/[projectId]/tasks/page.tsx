import { TasksPage } from '@/src/components/tasks/tasks-page';

export default async function Page({
  params,
  searchParams,
}: {
  params: Promise<{ projectId: string }>;
  searchParams: Promise<{ task?: string }>;
}) {
  return <TasksPage {...(await params)} taskId={(await searchParams).task} />;
}
