/*
 * Shows a project's videos under a heading that is there for screen readers only.
 */
import { ProjectVideos } from '@/src/components/videos/project-videos';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return (
    <>
      <h1 className="sr-only">Videos</h1>
      <ProjectVideos {...(await params)} />
    </>
  );
}
