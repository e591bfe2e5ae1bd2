/*
 * Opens the workspace page with the project and tab from the query, each undefined when absent.
 */
import { WorkspacePage } from '@/src/components/projects/workspace-page';

export default async function Page({
  searchParams,
}: {
  searchParams: Promise<{ project?: string; tab?: string }>;
}) {
  const { project, tab } = await searchParams;
  return <WorkspacePage projectId={project} tab={tab} />;
}
