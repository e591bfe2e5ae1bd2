/*
 * Turns the loose JSON body an agent sends about its run into a typed artifact, step or question,
 * or into a sentence of refusal. The three readers don't depend on one another: each pulls its
 * texts out with firstText, stops at the first thing it can't accept and fills gaps with defaults.
 * Nothing is stored or sent from here, so a caller has to look at `ok` before it uses `value` or
 * passes `message` back.
 */
import { kindNamed, MADE_KINDS } from '@/common/apps/app-kinds';
import { ASK_TYPES, type AskType } from '@/common/cards/ai-request';
import { firstText, isRecord } from '@/common/daemon/json.pure';
import { extensionOf, leafOf } from '@/common/files/extensions.pure';
import type { RunArtifact, RunArtifactKind, RunStep, RunStepStatus } from '@/common/steps/run-records';
import { allOf } from '@/common/text/title-case.pure';

/**
 * What an agent reports onto its own run through the command-line tool: results, steps, questions. What it left out is
 * completed, and what makes no sense comes back as a sentence that says what would: the agent acts on it.
 */
type Fields = Record<string, unknown>;
export type Report<T> = { ok: true; value: T } | { ok: false; message: string };

/**
 * The const assertion keeps `ok` as the literal false, so that one refusal fits a Report of
 * whatever value.
 */
const refuse = (message: string) => ({ ok: false, message }) as const;

/** What kind of file. */
const FILE_TYPES = ['pdf', 'sheet', 'pptx', 'code', 'image', 'video', 'audio', 'document', 'archive'];
const EXTRA_KINDS = ['folder', 'app', 'url', 'file', 'other'];
/** What the owner asked for; each has a card of its own. */
const DELIVERABLE_KINDS = ['report', 'walkthrough', 'before_after', 'checks', 'web_app', 'service', 'design'];
/**
 * The order is visible to the agent, since a refusal lists these names as they stand here.
 */
const KINDS = [...FILE_TYPES, ...EXTRA_KINDS, ...DELIVERABLE_KINDS];

/**
 * Written by kind for the reader and turned round for the lookup: the sheet line yields csv to
 * sheet, tsv to sheet and so on. An extension put under two kinds would go to the later one.
 */
const EXT_KIND: ReadonlyMap<string, RunArtifactKind> = new Map(
  Object.entries({
    pdf: 'pdf pdf_',
    sheet: 'csv tsv xlsx xls ods',
    pptx: 'pptx ppt key',
    image: 'png jpg jpeg gif webp svg bmp',
    video: 'mp4 mov webm avi mkv',
    audio: 'mp3 wav m4a flac ogg',
    archive: 'zip tar gz rar 7z',
    document: 'doc docx odt rtf txt md html',
  }).flatMap(([kind, extensions]) =>
    extensions.split(' ').map((extension) => [extension, kind as RunArtifactKind] as const),
  ),
);

/** A name without an extension is most often a folder; the agent can say what it is. */
function kindFromPath(path: string): RunArtifactKind {
  const extension = extensionOf(path);
  // An extension missing from the table counts as code: main.rs is meant to, but an unlisted
  // binary format does as well.
  return extension === '' ? 'other' : (EXT_KIND.get(extension) ?? 'code');
}

/**
 * Path and url may come together. Both are then kept, but the path decides the location, and also
 * the kind if none was told.
 */
export function readArtifact(body: Fields): Report<RunArtifact> {
  const path = firstText(body.path) ?? '';
  const url = firstText(body.url) ?? '';
  if (!path && !url) return refuse('Provide either a local `path` or a `url`.');
  const kind = (firstText(body.kind) ?? '').toLowerCase();
  if (kind && !KINDS.includes(kind))
    return refuse(`Unknown kind "${kind}". Use one of: ${KINDS.join(', ')}.`);
  const { data, description } = body;
  // Only a `data` that was left out passes; an explicit null is refused.
  if (data !== undefined && !isRecord(data)) return refuse('`data` must be a JSON object.');
  // "file" says no more than naming no kind, so the path decides in both cases: b.xlsx sent as
  // FILE becomes a sheet.
  const told = kind && kind !== 'file' ? (kind as RunArtifactKind) : undefined;
  return {
    ok: true,
    value: {
      kind: told ?? (path || kind ? kindFromPath(path) : 'url'),
      location: path ? 'local' : 'cloud',
      title: firstText(body.title) || leafOf(path) || path || url,
      ...(path && { localPath: path }),
      ...(url && { url }),
      ...(typeof description === 'string' && { description }),
      refType: 'agent_declared',
      ...(data && { data }),
      promote: body.promote === true,
    },
  };
}

/**
 * A refId, input or output of the wrong type is dropped without a refusal, and the agent is
 * "brimlet" whatever the body claims.
 */
export function readReportedStep(body: Fields): Report<RunStep> {
  const title = firstText(body.title);
  const refType = firstText(body.refType);
  if (!title || !refType) return refuse('`title` and `refType` are required.');
  return {
    ok: true,
    value: {
      type: firstText(body.type) ?? 'tool_call',
      title,
      status: (firstText(body.status) ?? 'completed') as RunStepStatus,
      agent: 'brimlet',
      refType,
      ...(typeof body.refId === 'string' && { refId: body.refId }),
      ...(isRecord(body.input) && { input: body.input }),
      ...(isRecord(body.output) && { output: body.output }),
    },
  };
}

const DEFAULT_ASK_TIMEOUT_S = 600;
const MIN_ASK_TIMEOUT_S = 30;
const MAX_ASK_TIMEOUT_S = 3_600;

export interface ReportedQuestion {
  type: AskType;
  title: string;
  message: string;
  options?: unknown;
  /** Which app is to be created. */
  metadata?: { appType: string; appName?: string };
  priority?: string;
  timeoutSeconds: number;
}

export function readQuestion(body: Fields): Report<ReportedQuestion> {
  const named = (firstText(body.type) ?? '').toLowerCase() || 'input';
  // Finding the entry, instead of only testing for it, gives the name its AskType without a cast.
  const type = ASK_TYPES.find((one) => one === named);
  if (!type) return refuse(`Unknown ask type "${named}". Use one of: ${ASK_TYPES.join(', ')}.`);
  const title = firstText(body.title);
  const message = firstText(body.message);
  if (!title || !message) return refuse('`title` and `message` are required.');

  const appType = (firstText(body.appType) ?? '').toLowerCase().replaceAll('_', '-');
  // Refused before the owner is bothered.
  const reason = kindNamed(appType)?.notMadeBecause;
  // An appType matters to create_app alone; with other asks it is neither checked nor passed on.
  if (type === 'create_app' && !appType)
    return refuse('`appType` is required for a create_app ask — say which kind of app.');
  if (type === 'create_app' && reason)
    return refuse(
      `Brimlet does not create \`${appType}\` apps: ${reason}. Creatable types are ${allOf(MADE_KINDS)}.`,
    );

  const { options, timeoutSeconds: asked } = body;
  // Text isn't converted, so "60" gives the default of 600. NaN has to be caught here because it
  // would pass through the min and max below. Those bounds turn 5 into 30 and 7200 into 3600.
  const seconds = typeof asked === 'number' && Number.isFinite(asked) ? asked : DEFAULT_ASK_TIMEOUT_S;
  return {
    ok: true,
    value: {
      type,
      title,
      message,
      options,
      metadata: type === 'create_app' ? { appType, appName: firstText(body.appName) } : undefined,
      priority: firstText(body.priority),
      timeoutSeconds: Math.min(Math.max(seconds, MIN_ASK_TIMEOUT_S), MAX_ASK_TIMEOUT_S),
    },
  };
}
