import { ProjectMemory } from '@/src/components/projects/records/project-memory';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <ProjectMemory {...(await params)} />;
}
