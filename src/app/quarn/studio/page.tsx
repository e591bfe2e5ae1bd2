import { StudioPage } from '@/src/components/studio/studio-view';

export default async function Page({
  searchParams,
}: {
  searchParams: Promise<{ project?: string; webApp?: string }>;
}) {
  const { project, webApp } = await searchParams;
  return <StudioPage projectId={project} webAppId={webApp} />;
}
