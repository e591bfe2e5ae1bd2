import { ProjectMemory } from '@/src/components/memory/project-memory';

export default async function Page({
  params,
  searchParams,
}: {
  params: Promise<{ projectId: string }>;
  searchParams: Promise<{ document?: string }>;
}) {
  return <ProjectMemory {...(await params)} document={(await searchParams).document} />;
}
