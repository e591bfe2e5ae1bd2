/*
 * Serves the floating chat and passes it `?taskId=`, which is undefined when the address has none.
 */
import { FloatingChat } from '@/src/components/floating-chat/floating-chat';

export default async function FloatingChatRoute({
  searchParams,
}: {
  searchParams: Promise<{ taskId?: string }>;
}) {
  const { taskId } = await searchParams;
  return <FloatingChat taskId={taskId} />;
}
