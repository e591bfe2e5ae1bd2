import { ProjectVideos } from '@/src/components/videos/project-videos';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <ProjectVideos {...(await params)} />;
}
