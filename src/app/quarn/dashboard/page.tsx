/*
 * Opens the dashboard from either of two spellings in the query: `project` goes before
 * `projectId`, and `panel` before `tab`.
 */
import { QuarnDashboardPage } from '@/src/components/projects/quarn-dashboard';

export default async function Page({
  searchParams,
}: {
  searchParams: Promise<{ project?: string; projectId?: string; panel?: string; tab?: string }>;
}) {
  const { project, projectId, panel, tab } = await searchParams;
  // `??` passes over only absent values, so an empty `?project=` still wins.
  return <QuarnDashboardPage projectId={project ?? projectId} section={panel ?? tab} />;
}
