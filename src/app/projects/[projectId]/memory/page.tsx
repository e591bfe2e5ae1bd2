/*
 * Shows the memory view of the project whose id is in the path.
 */
import { ProjectMemoryView } from '@/src/components/memory/project-memory';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  const { projectId } = await params;
  return <ProjectMemoryView projectId={projectId} />;
}
