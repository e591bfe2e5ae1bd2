import { fileAddressOf } from '@/common/files/path-text.pure';
import { previewKindOf } from '@/common/files/preview-kind.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { readTime } from '@/common/text/relative-time.pure';
import { searchText } from '@/common/text/search-text.pure';
import { ARTIFACT_FILTERS, type TaskArtifactFilter } from '@/src/components/files/artifact-days.pure';
import type { TaskFile } from '@/src/components/files/artifact-item';
import {
  type Deliverable,
  dedupeArtifacts,
  fileNameFor,
  isFileBackedKind,
  isSite,
  toDeliverable,
} from '@/src/components/files/deliverables.pure';

export type LibraryFile = TaskFile & {
  /** What it was handed over as. */
  title?: string;
  description: string | null;
};

/** What one task made. */
export interface DeliverableGroup {
  taskId: string;
  title: string;
  createdAt: string;
  artifacts: LibraryFile[];
}

/** An address often ends in no name at all. */
const nameOf = (card: Deliverable) =>
  card.local || /\.\w+$/.test(URL.parse(card.href ?? '')?.pathname ?? '') ? fileNameFor(card) : card.title;

/** The files among what agents of this computer noted down; checks and changes are none. */
export function filesOfProjectTask(rows: readonly ConversationArtifact[]): LibraryFile[] {
  const files = dedupeArtifacts(
    rows.filter(({ kind, ref_type }) => isFileBackedKind(kind) && ref_type !== 'page_check'),
  ).flatMap((row) => {
    const card = toDeliverable(row);
    if (!card.href) return [];
    return {
      id: row.id,
      name: nameOf(card),
      title: card.title,
      url: card.local ? fileAddressOf(card.href) : card.href,
      type: isSite(card) ? 'url' : row.kind,
      mime_type: row.mime_type ?? null,
      file_size: row.size_bytes ?? null,
      description: card.note,
    };
  });
  // A step and the conversation about it note the same file down in different ways.
  return [...new Map(files.map((file) => [file.url, file])).values()];
}

/** Each task once, as it was read last, the newest first. What is known `since` a time and wasn't read again is gone. */
export const mergedGroups = (
  known: readonly DeliverableGroup[],
  read: readonly DeliverableGroup[],
  since = Number.POSITIVE_INFINITY,
): DeliverableGroup[] => {
  const timeOf = ({ createdAt }: DeliverableGroup) => readTime(createdAt) || 0;
  const kept = known.filter((group) => timeOf(group) < since);
  return [...new Map([...kept, ...read].map((group) => [group.taskId, group])).values()].toSorted(
    (a, b) => timeOf(b) - timeOf(a),
  );
};

/** The groups with what passes the category and the search. */
export function narrowGroups(
  groups: readonly DeliverableGroup[],
  category: TaskArtifactFilter,
  query: string,
): DeliverableGroup[] {
  const kinds: readonly string[] | undefined = ARTIFACT_FILTERS.find(({ id }) => id === category)?.kinds;
  const wanted = searchText(query.trim());
  const passes = (file: LibraryFile) =>
    (!kinds || kinds.includes(previewKindOf(file))) &&
    (!wanted ||
      [file.name, file.title, file.description].some((text) => searchText(text ?? '').includes(wanted)));
  return groups
    .map((group) => ({ ...group, artifacts: group.artifacts.filter(passes) }))
    .filter(({ artifacts }) => artifacts.length > 0);
}

/** "Mar 3", with the year when it isn't this one; nothing for what is no date. */
export function groupDate(value: string, now = new Date(), locale?: string): string {
  const time = readTime(value);
  if (Number.isNaN(time)) return '';
  const date = new Date(time);
  const year = date.getFullYear() === now.getFullYear() ? {} : ({ year: 'numeric' } as const);
  return date.toLocaleDateString(locale, { month: 'short', day: 'numeric', ...year });
}

const UNITS = ['B', 'KB', 'MB', 'GB'];

/** "512 B", "1.5 KB", "10 KB"; nothing for a file whose size isn't known. */
export function deliverableSize(bytes: number | null | undefined): string {
  if (!bytes || bytes < 0) return '';
  const step = Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), UNITS.length - 1);
  const value = bytes / 1024 ** step;
  return `${value >= 10 || step === 0 ? Math.round(value) : value.toFixed(1)} ${UNITS[step]}`;
}
