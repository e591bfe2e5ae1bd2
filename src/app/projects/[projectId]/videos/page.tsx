import { ProjectVideos } from '@/src/components/projects/videos/project-videos';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <ProjectVideos {...(await params)} />;
}
