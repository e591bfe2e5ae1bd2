import { BoardPage } from '@/src/components/projects/board/board-page';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <BoardPage {...(await params)} />;
}
