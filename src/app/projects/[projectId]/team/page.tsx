/*
 * Spreads the awaited path parameters, so the team page receives `projectId`.
 */
import { ProjectTeamPage } from '@/src/components/team/project-team-page';

export default async function Page({ params }: { params: Promise<{ projectId: string }> }) {
  return <ProjectTeamPage {...(await params)} />;
}
