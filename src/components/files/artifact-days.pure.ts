/*
 * Narrows a task's files to one kind and sorts them under headings by day. The table of filters
 * drives both the type of a filter's id and the test for it, so a new entry needs no other change
 * here. The two functions share no state and leave the list they are given as it was.
 */
import { type ArtifactPreviewKind, artifactPreviewKind } from '@/common/files/preview-kind.pure';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { readTime } from '@/common/text/relative-time.pure';

/** What the files of a task can be narrowed to, in the order in which it is offered. */
export const ARTIFACT_FILTERS = [
  { id: 'preview', label: 'Preview', kinds: ['html'] },
  { id: 'videos', label: 'Videos', kinds: ['video'] },
  { id: 'audio', label: 'Audio', kinds: ['audio'] },
  { id: 'images', label: 'Images', kinds: ['image'] },
  { id: 'documents', label: 'Documents', kinds: ['pdf', 'document', 'pptx', 'spreadsheet', 'markdown'] },
  { id: 'code', label: 'Code', kinds: ['code'] },
  { id: 'other', label: 'Other', kinds: ['generic'] },
] as const satisfies readonly { id: string; label: string; kinds: readonly ArtifactPreviewKind[] }[];
export type TaskArtifactFilter = 'all' | (typeof ARTIFACT_FILTERS)[number]['id'];

export function filterArtifacts<A extends TaskArtifact>(
  artifacts: readonly A[],
  filter: TaskArtifactFilter,
): A[] {
  // "all" has no entry in the table, so `kinds` is undefined and every file passes.
  const kinds: readonly string[] | undefined = ARTIFACT_FILTERS.find(({ id }) => id === filter)?.kinds;
  return artifacts.filter((artifact) => !kinds || kinds.includes(artifactPreviewKind(artifact)));
}

/** The newest first, under the day they were made on. */
export function groupByDay<A extends TaskArtifact>(artifacts: readonly A[], now = new Date()) {
  // A time that can't be read counts as 0, which puts the file last, under "Earlier".
  const timeOf = ({ created_at }: A) => readTime(created_at) || 0;
  // Counts calendar days, not spans of 24 hours; on 1 March, day 0 of the month rolls back to the
  // end of February.
  const dayOf = (days: number) =>
    new Date(now.getFullYear(), now.getMonth(), now.getDate() - days).toDateString();
  const labels = new Map([
    [dayOf(0), 'Today'],
    [dayOf(1), 'Yesterday'],
  ]);
  const sorted = [...artifacts].sort((a, b) => timeOf(b) - timeOf(a));
  return ['Today', 'Yesterday', 'Earlier'].flatMap((label) => {
    const items = sorted.filter(
      (artifact) => (labels.get(new Date(timeOf(artifact)).toDateString()) ?? 'Earlier') === label,
    );
    // A heading without files is left out.
    return items.length > 0 ? [{ label, items }] : [];
  });
}
