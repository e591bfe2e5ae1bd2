/*
 * Spreads the awaited path parameters, so the board page receives `projectId`.
 */
import { BoardPage } from '@/src/components/board/board-page';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <BoardPage {...(await params)} />;
}
