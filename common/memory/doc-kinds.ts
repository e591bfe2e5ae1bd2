/** What a project's documents are about; the first four say how something is meant to work before it is built. */
export const DOC_KINDS = ['architecture', 'api-spec', 'flow', 'tech-spec', 'plan', 'note'] as const;
export type DocKind = (typeof DOC_KINDS)[number];
export const SHAPE_KINDS: readonly DocKind[] = DOC_KINDS.slice(0, 4);

function isDocKind(value: unknown): value is DocKind {
  return DOC_KINDS.includes(value as DocKind);
}

/** A misspelt kind counts as none: a document is worth more than the drawer it belongs in. */
export function normalizeDocKind(value: unknown): DocKind | null {
  return isDocKind(value) ? value : null;
}

const LABELS: Record<DocKind, string> = {
  architecture: 'Architecture',
  'api-spec': 'API spec',
  flow: 'Flow',
  'tech-spec': 'Tech spec',
  plan: 'Plan',
  note: 'Note',
};

/** The kinds as one chooses among them. */
export const DOC_KIND_OPTIONS = DOC_KINDS.map((kind) => ({ value: kind, label: LABELS[kind] }));
export const docKindLabel = (kind: DocKind) => LABELS[kind];
