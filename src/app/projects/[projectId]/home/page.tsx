/*
 * Spreads the awaited path parameters, so the project's home receives `projectId`.
 */
import { ProjectHome } from '@/src/components/projects/home/project-home';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <ProjectHome {...(await params)} />;
}
