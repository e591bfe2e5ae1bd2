import { firstText } from '@/common/daemon/json.pure';
import { extensionOf } from '@/common/files/extensions.pure';
import { artifactOpensIn, artifactViewer } from '@/common/files/open-rules.pure';
import { fileNameOf, pathOfFileAddress } from '@/common/files/path-text.pure';
import type { ConversationArtifact } from '@/common/records/conversation';
import { anything, listIn, number, type Read, readAs, record, text } from '@/common/records/schema';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';

/** What an agent made, as people are told of it: a name, a note, a few facts, and where it is. */
export interface Deliverable {
  id: string;
  kind: string;
  title: string;
  note: string | null;
  chips: string[];
  /** A web address, or a path on this computer. */
  href: string | null;
  /** `href` is a path. */
  local: boolean;
  /** Where it lies on this computer, also when the web has it too. */
  path: string | null;
  mime_type?: string | null;
  action: 'open' | 'download' | null;
  /** It is a document of the project, which has a page of its own. */
  documentId?: string | null;
  created_at: string;
  /** What it says itself, for the dialog that shows it. */
  summary?: string;
}

/** What agents and the daemon note of a result beside it. */
const ResultFacts = record({
  cloudUrl: text(),
  url: text(),
  href: text(),
  localPath: text(),
  path: text(),
  documentId: text(),
  summary: text(),
  description: text(),
  whatChanged: text(),
  changes: text(),
  howItWorks: text(),
  body: text(),
  content: text(),
  deployedAt: text(),
  nextRun: text(),
  filesChanged: number(),
  pagesChanged: number(),
  passed: number(),
  total: number(),
  versions: number(),
  frames: number(),
  shots: listIn(anything()),
});
type ResultFacts = Read<typeof ResultFacts>;

const factsOf = ({ data }: Pick<ConversationArtifact, 'data'>) => readAs(ResultFacts, data ?? {})!;

const DEFAULT_TITLE: Readonly<Record<string, string>> = {
  web_app: 'Web app',
  mobile_app: 'Mobile app',
  service: 'Service',
  document: 'Document',
  report: 'Report',
  walkthrough: 'Walkthrough',
  checks: 'Checks',
  before_after: 'Before and after',
  design: 'Design',
  deployment: 'Deployment',
  code: 'Code',
  image: 'Screenshot',
  link: 'Link',
};

export function toDeliverable(row: ConversationArtifact): Deliverable {
  const { id, kind } = row;
  const facts = factsOf(row);
  const address = firstText(row.cloud_url, facts.cloudUrl, facts.url, facts.href) ?? null;
  const path = firstText(row.local_path, facts.localPath, facts.path) ?? null;
  const filePath = pathOfFileAddress(address);
  const remote = filePath === null ? address : null;
  const local = path ?? filePath;
  const summary = firstText(facts.summary) ?? null;
  const { whatChanged, howItWorks } = documentSides(facts);
  const told = [whatChanged, howItWorks].filter((text) => text && text !== row.title?.trim());
  const words = summary ?? told.join('\n\n');
  return {
    id,
    kind,
    title:
      row.title?.trim() ||
      (Object.hasOwn(DEFAULT_TITLE, kind) && DEFAULT_TITLE[kind]) ||
      kind.replace(/[_-]/g, ' '),
    note: row.promoted_note?.trim() || row.description?.trim() || firstText(facts.description) || summary,
    chips: chipsOf(kind, facts),
    href: remote ?? local,
    local: !remote && local !== null,
    path: local,
    mime_type: row.mime_type,
    action: remote ? 'open' : local ? 'download' : null,
    documentId: facts.documentId,
    created_at: row.created_at ?? '',
    ...(words && { summary: words }),
  };
}

function chipsOf(kind: string, facts: ResultFacts): string[] {
  const { passed, total, shots, nextRun } = facts;
  const deployed = new Date(readTime(facts.deployedAt));
  const [files, pages, frames] = [facts.filesChanged ?? 0, facts.pagesChanged ?? 0, facts.frames ?? 0];
  const versions = facts.versions ?? shots.length;
  const chips: (string | false)[] = [
    !Number.isNaN(deployed.getTime()) &&
      `deployed ${deployed.toLocaleTimeString([], { hour: '2-digit', minute: '2-digit' })}`,
    files > 0 && `${plural(files, 'file')} changed`,
    pages > 0 && `${plural(pages, 'page')} changed`,
    kind === 'checks' && passed !== null && total !== null && `${passed}/${total}`,
    kind === 'before_after' && versions > 1 && `${versions} versions`,
    kind === 'walkthrough' && frames > 0 && plural(frames, 'frame'),
    nextRun !== null && `next run ${nextRun}`,
  ];
  return chips.filter((chip) => typeof chip === 'string');
}

const DELIVERABLE_ORDER = [
  'web_app',
  'mobile_app',
  'design',
  'before_after',
  'walkthrough',
  'html',
  'image',
  'report',
  'document',
  'markdown',
  'pdf',
  'sheet',
  'video',
  'audio',
  'service',
  'deployment',
  'checks',
];

/** What matters most first, and the newest of each kind. */
export function orderDeliverables(list: readonly Deliverable[]): Deliverable[] {
  const rank = ({ kind }: Deliverable) => {
    const at = DELIVERABLE_ORDER.indexOf(kind);
    return at < 0 ? DELIVERABLE_ORDER.length : at;
  };
  return [...list].sort((a, b) => rank(a) - rank(b) || b.created_at.localeCompare(a.created_at));
}

const GROUPS = [
  { id: 'videos', label: 'Videos', kinds: ['video', 'audio'] },
  { id: 'images', label: 'Images', kinds: ['image', 'design', 'before_after'] },
  { id: 'files', label: 'Files', kinds: ['html', 'document', 'markdown', 'report', 'pdf', 'sheet'] },
  { id: 'other', label: 'Other', kinds: [] },
] as const;

export function groupDeliverables(list: readonly Deliverable[]) {
  const groupOf = ({ kind }: Deliverable) =>
    GROUPS.find(({ kinds }) => (kinds as readonly string[]).includes(kind))?.id ?? 'other';
  return GROUPS.flatMap(({ id, label }) => {
    const items = list.filter((item) => groupOf(item) === id);
    return items.length > 0 ? [{ id, label, items }] : [];
  });
}

/** How much a turn changed is told with its steps: it is nothing that one can open. */
export const isResult = ({ ref_type }: ConversationArtifact) => ref_type !== 'change_summary';

/** Among what a step made, it shows itself. */
export const isThumbnail = ({ kind, local, href }: Deliverable) => kind === 'image' && local && href !== null;

/** Without what was recorded twice: the same file keeps its newest row. */
export function dedupeArtifacts<R extends ConversationArtifact>(rows: readonly R[]): R[] {
  const newest = new Map<string, R>();
  for (const row of rows) {
    const { localPath, path, cloudUrl, url, href, documentId } = factsOf(row);
    const place = firstText(localPath, path, cloudUrl, url, href, documentId);
    const key = place ?? (row.title?.trim().toLowerCase() || row.id);
    const held = newest.get(key);
    if (!held || (row.created_at ?? '') > (held.created_at ?? '')) newest.set(key, row);
  }
  const kept = new Set(newest.values());
  return rows.filter((row) => kept.has(row));
}

/** It is looked at where it is online: no file lies behind it. */
export function isSite({ kind, href, path }: Pick<Deliverable, 'kind' | 'href' | 'path'>): boolean {
  if (!href || path) return false;
  const place = artifactOpensIn(kind, artifactViewer(kind, href));
  return kind === 'link' || kind === 'url' || (place.where === 'tab' && place.tab === 'target');
}

const NON_FILE_KINDS = new Set(['checks', 'change_summary', 'changes', 'verify', 'deployment', 'link']);
/** Whether the kind stands for a file, not for a result. */
export const isFileBackedKind = (kind: string | null | undefined) =>
  !NON_FILE_KINDS.has((kind ?? '').trim().toLowerCase());

/** Whether the kind stands for a folder. */
export const isFolderKind = (kind: string) => ['folder', 'directory'].includes(kind.trim().toLowerCase());

/** The name that tells what kind of file it is: titles are often written without an ending. */
export const fileNameFor = ({ title, href }: Pick<Deliverable, 'title' | 'href'>) =>
  extensionOf(title) || !href ? title : fileNameOf(href.split(/[?#]/, 1)[0]!);

/** The two halves of a change's document. */
const documentSides = ({ whatChanged, changes, howItWorks, body, content }: ResultFacts) => ({
  whatChanged: firstText(whatChanged, changes),
  howItWorks: firstText(howItWorks, body, content),
});
