/*
 * Shows a project's tasks, with the id from `?task=` passed on as `taskId`.
 */
import { TasksPage } from '@/src/components/task-page/tasks-page';

export default async function Page({
  params,
  searchParams,
}: {
  params: Promise<{ projectId: string }>;
  searchParams: Promise<{ task?: string }>;
}) {
  return <TasksPage {...(await params)} taskId={(await searchParams).task} />;
}
