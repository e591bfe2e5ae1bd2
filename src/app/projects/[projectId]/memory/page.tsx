import { ProjectMemory } from '@/src/components/memory/project-memory';

export default async function Page({
  params,
  searchParams,
}: {
  params: Promise<{ projectId: string }>;
  searchParams: Promise<{ document?: string; decision?: string }>;
}) {
  const { projectId } = await params;
  const { document, decision } = await searchParams;
  return <ProjectMemory projectId={projectId} document={document} decision={decision} />;
}
