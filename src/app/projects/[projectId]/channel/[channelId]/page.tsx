/*
 * Opens the channel named in the path, with an optional goal and task from the query.
 */
import { ChannelRoom } from '@/src/components/channel/channel-page';

export default async function Page({
  params,
  searchParams,
}: {
  params: Promise<{ projectId: string; channelId: string }>;
  searchParams: Promise<{ task?: string; title?: string; goal?: string }>;
}) {
  const { task, title, goal } = await searchParams;
  // `title` counts only together with `task`; alone it is dropped.
  return <ChannelRoom {...(await params)} goalId={goal} task={task ? { id: task, title } : undefined} />;
}
