import { WORK_ITEM_PRIORITIES, WORK_ITEM_STATUSES } from '@/common/tasks/work-items.pure';
import { anything, id, type Read, record, shaped, text, textOr, texts, withDefault, wordOf } from './schema';

/** A card of the project's board. */
export const WorkItemRow = record({
  id: id(),
  projectId: textOr(''),
  /** Short key for people; null when the backend gave none. */
  key: text(),
  /** The app the card is about; null: the whole project. */
  webAppId: text(),
  title: textOr(''),
  description: text(),
  status: wordOf(...WORK_ITEM_STATUSES),
  priority: wordOf('normal', ...WORK_ITEM_PRIORITIES),
  labels: texts(),
  /** Who answers for it. */
  ownerHuman: text(),
  /** The agent tool that does it. */
  delegateAgentType: text(),
  milestoneId: text(),
  createdAt: textOr(''),
  updatedAt: textOr(''),
});

export const LabelRow = record({ id: id(), name: textOr(''), color: text() });

export const AttachmentRow = record({
  id: id(),
  workItemId: textOr(''),
  fileName: textOr(''),
  /** Where the bytes lie on this computer. */
  storagePath: textOr(''),
  mimeType: textOr(''),
  /** Sizes travel as text. */
  sizeBytes: withDefault(shaped(anything(), Number), 0),
  createdAt: textOr(''),
});

export type WorkItemRow = Read<typeof WorkItemRow>;

/** What is said of a card. Null clears it; a card without an app is about the whole project. */
export type WorkItemFields = Partial<
  Omit<WorkItemRow, 'id' | 'projectId' | 'key' | 'createdAt' | 'updatedAt'>
>;
export type LabelRow = Read<typeof LabelRow>;
export type AttachmentRow = Read<typeof AttachmentRow>;
