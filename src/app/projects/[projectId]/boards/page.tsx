import { ProjectBoard } from '@/src/components/projects/board/project-board';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <ProjectBoard {...(await params)} />;
}
