/*
 * Shows the project's subagent console, opened with the run from `?run=`.
 */
import { SubagentConsole } from '@/src/components/console/subagent-console';

export default async function Page({
  params,
  searchParams,
}: {
  params: Promise<{ projectId: string }>;
  searchParams: Promise<{ run?: string }>;
}) {
  const { run } = await searchParams;
  // The key makes React mount a new console when `run` changes, which drops the old one's state.
  return <SubagentConsole key={run} {...(await params)} first={run} />;
}
