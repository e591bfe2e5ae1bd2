import { firstText, parseJson } from '@/common/daemon/json.pure';
import { type DocKind, normalizeDocKind } from '@/common/memory/doc-kinds';
import {
  anything,
  count,
  id,
  listOf,
  type Read,
  record,
  type Schema,
  shaped,
  text,
  textOr,
  texts,
  withDefault,
} from './schema';

/** What documents and decisions say they are about. */
const filed = {
  labels: texts(),
  webAppId: text(),
  /** Pieces of the project's shared setup, such as `database`. */
  infraRefs: texts(),
};

const kept = {
  id: id(),
  projectId: textOr(''),
  title: textOr(''),
  /** The markdown copy, relative to the project's folder, with forward slashes. */
  filePath: text(),
  createdAt: textOr(''),
  updatedAt: textOr(''),
};

/** Other programs of the account write documents, too: words that are no blocks stand there as a paragraph. */
function blocksAsText(given: unknown): string {
  const blocks = typeof given === 'string' ? parseJson(given) : given;
  if (Array.isArray(blocks)) return JSON.stringify(blocks);
  return JSON.stringify(firstText(given) ? [{ type: 'paragraph', content: given }] : []);
}

export const DocumentRow = record({
  ...kept,
  ...filed,
  /** The card of the board it belongs to. */
  workItemId: text(),
  /** The editor's blocks as JSON text; the cloud has them as a list. */
  contentJson: withDefault(shaped(anything(), blocksAsText), '[]'),
  /** Null: not filed yet, which is not the same as a note. */
  docKind: withDefault<DocKind | null>(shaped(anything(), normalizeDocKind), null),
});

export const RequirementRow = record({ ...kept, body: textOr(''), status: textOr('') });

export const ArchitectureDecisionRow = record({
  ...kept,
  ...filed,
  /** The conversation whose work recorded it. */
  conversationId: text(),
  context: textOr(''),
  decision: textOr(''),
  consequences: text(),
  status: textOr(''),
});

/** What is said of a record besides its text. */
interface Filing {
  labels?: readonly string[];
  /** Null: it is about no single app. */
  webAppId?: string | null;
  infraRefs?: readonly string[];
}

/** What is written of a document. */
export interface DocumentChanges extends Filing {
  title?: string;
  /** The editor's blocks as JSON text; they count before the markdown, which can't hold all of them. */
  contentJson?: string;
  markdown?: string;
  /** Null clears it. */
  kind?: string | null;
}

export interface RequirementChanges {
  title?: string;
  body?: string;
  status?: string;
}

/** All that changes of a decision: its text stays as it was written. */
export interface DecisionChanges extends Filing {
  status?: string;
}

export interface NewDecision extends DecisionChanges {
  title: string;
  context: string;
  decision: string;
  consequences?: string;
}

/** One page of a longer list. */
export interface RecordPage<Row> {
  items: Row[];
  /** How many match in all. */
  total: number;
  limit: number;
  offset: number;
}

const pageOf = <Row>(row: Schema<Row>): Schema<RecordPage<Row>> =>
  record({ items: listOf(row), total: count(), limit: count(), offset: count() });

export const DocumentPage = pageOf(DocumentRow);
export const DecisionPage = pageOf(ArchitectureDecisionRow);

export type DocumentRow = Read<typeof DocumentRow>;
export type RequirementRow = Read<typeof RequirementRow>;
export type ArchitectureDecisionRow = Read<typeof ArchitectureDecisionRow>;
