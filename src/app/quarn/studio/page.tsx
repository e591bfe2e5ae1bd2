/*
 * Opens the studio with the project, web app and panel from the query, each undefined when absent.
 */
import { StudioPage } from '@/src/components/studio/studio-view';

export default async function Page({
  searchParams,
}: {
  searchParams: Promise<{ project?: string; webApp?: string; panel?: string }>;
}) {
  const { project, webApp, panel } = await searchParams;
  return <StudioPage projectId={project} webAppId={webApp} panel={panel} />;
}
