import type { DocKind } from './doc-kinds';

/** One page of a longer list. */
export interface RecordPage<Row> {
  items: Row[];
  /** How many match in all. */
  total: number;
  limit: number;
  offset: number;
}

/** What documents and decisions say they are about. */
interface Filed {
  labels: string[];
  webAppId: string | null;
  /** Pieces of the project's shared setup, such as `database`. */
  infraRefs: string[];
}

interface Kept {
  id: string;
  projectId: string;
  title: string;
  /** The markdown copy, relative to the project's folder, with forward slashes. */
  filePath: string | null;
  createdAt: string;
  updatedAt: string;
}

export interface DocumentRow extends Kept, Filed {
  /** The card of the board it belongs to. */
  workItemId: string | null;
  /** The editor's blocks as JSON text. */
  contentJson: string;
  /** Null: not filed yet, which is not the same as a note. */
  docKind: DocKind | null;
}

export interface RequirementRow extends Kept {
  body: string;
  status: string;
}

export interface ArchitectureDecisionRow extends Kept, Filed {
  /** The conversation whose work recorded it. */
  conversationId: string | null;
  context: string;
  decision: string;
  consequences: string | null;
  status: string;
}
