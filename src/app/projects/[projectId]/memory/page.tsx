import type { MemoryPlace } from '@/src/components/common/page-links.pure';
import { ProjectMemoryView } from '@/src/components/memory/project-memory';

export default async function Page({
  params,
  searchParams,
}: {
  params: Promise<{ projectId: string }>;
  searchParams: Promise<MemoryPlace>;
}) {
  const { projectId } = await params;
  const { view, document, decision } = await searchParams;
  return <ProjectMemoryView projectId={projectId} view={view} document={document} decision={decision} />;
}
