/*
 * Answers work-item requests from a board that browser storage keeps for each project. The sender
 * of a request first asks shouldUseLocalWorkItems whether its path belongs to a project in demo
 * mode, and if so hands it to localWorkItemRequest. That reads the path, loads the board or seeds
 * a new one, changes it in memory and stores it whole before it answers. No board is held between
 * requests, so a change that isn't stored is gone. A failed write travels up as an exception and
 * ends as an answer with status 0.
 */
import type { ApiFetchRequest, ApiFetchResult, QuarnErrorCode } from '@/common/daemon/envelope';
import { count, dictionary, listOf, maybe, type Read, record } from '@/common/records/schema';
import { AttachmentRow, WorkItemRow } from '@/common/records/work-item';
import {
  isPriority,
  isStatus,
  type WorkItemPriority,
  type WorkItemStatus,
} from '@/common/tasks/work-items.pure';
import { jsonOf, keepInBrowser, recall, rememberedText } from './remembered';

/**
 * A project board to try out: the routes of the real one, answered from this browser's storage.
 * Nothing of it reaches the daemon or the cloud.
 */
const Board = record({
  version: count(),
  items: listOf(WorkItemRow),
  attachments: dictionary(listOf(AttachmentRow)),
});
type Board = Read<typeof Board>;

/**
 * The board and the mode have separate keys, so turning the mode off keeps the items, and a reset
 * leaves the mode on.
 */
const BOARD = 'brimlet-local-board:';
const MODE = 'brimlet-local-board-on:';

export const isLocalBoardMode = (projectId: string) => recall(MODE + projectId, rememberedText) === '1';

export const setLocalBoardMode = (projectId: string, on: boolean) =>
  keepInBrowser(MODE + projectId, on ? '1' : null);

export const resetLocalBoard = (projectId: string) => keepInBrowser(BOARD + projectId, null);

/**
 * The pieces of a path, already decoded. Without itemId the whole board is meant; part is what
 * follows the item, such as “attachments” or “dispatch”.
 */
interface Target {
  projectId: string;
  itemId?: string;
  part?: string;
}

/**
 * Takes “/projects/p%201/work-items/x/attachments?y=1” apart into “p 1”, “x” and “attachments”. A
 * path with further segments doesn't match and gives null.
 */
function readPath(path: string): Target | null {
  const match = /^\/?projects\/([^/?]+)\/work-items(?:\/([^/?]+))?(?:\/([^/?]+))?\/?(?:\?.*)?$/.exec(path);
  if (!match) return null;
  try {
    // Groups that didn't match are undefined and must stay so: decodeURIComponent would turn them
    // into the text “undefined”, which would pass for an item's id. Decoding after the split keeps
    // an escaped slash inside its segment.
    const [projectId, itemId, part] = match.slice(1).map((text) => text && decodeURIComponent(text));
    return { projectId: projectId!, itemId, part };
  } catch {
    // A broken escape such as a lone % makes decodeURIComponent throw. The path then counts as not
    // local.
    return null;
  }
}

export function shouldUseLocalWorkItems(path: string): boolean {
  const target = readPath(path);
  return target !== null && isLocalBoardMode(target.projectId);
}

/**
 * The cast takes any text as a code, so the compiler won't notice a misspelt one.
 */
function refuse(status: number, code: string, message: string): ApiFetchResult {
  return { ok: false, status, error: { code: code as QuarnErrorCode, message } };
}

function answer(data: unknown, status = 200): ApiFetchResult {
  return { ok: true, status, data };
}

/**
 * Tells apart ids made within the same millisecond where randomUUID is missing, as it is on pages
 * without a secure context.
 */
let counter = 0;

function newId(prefix: string): string {
  const unique = globalThis.crypto?.randomUUID?.() ?? `${Date.now().toString(36)}${++counter}`;
  return `${prefix}_${unique}`;
}

/**
 * “LOCAL-12” gives 12; a missing key or one of another form gives 0.
 */
function keyNumber(item: { key: string | null }): number {
  return Number(/^LOCAL-(\d+)$/.exec(item.key ?? '')?.[1] ?? 0);
}

/**
 * The leading 0 covers an empty board, where Math.max would otherwise give -Infinity; its first
 * item becomes LOCAL-1.
 */
function highestKey(items: { key: string | null }[]): number {
  return Math.max(0, ...items.map(keyNumber));
}

const SAMPLES: [string, WorkItemStatus, WorkItemPriority, string[]][] = [
  ['Let people book a table online', 'backlog', 'high', ['feature']],
  ['The menu doesn’t open on phones', 'in-progress', 'urgent', ['bug', 'frontend']],
  ['New photos for the start page', 'in-review', 'normal', ['design']],
  ['Opening hours in the footer', 'done', 'low', ['frontend']],
];

/**
 * The items share the label arrays of SAMPLES, so labels are to be replaced as a whole, as
 * takeOver does, and not changed in place.
 */
function seed(projectId: string): Board {
  const now = new Date().toISOString();
  const items = SAMPLES.map(([title, status, priority, labels], index) => ({
    ...newItem(projectId, title, `LOCAL-${index + 1}`, now),
    status,
    priority,
    labels,
  }));
  return { version: 1, items, attachments: {} };
}

function newItem(projectId: string, title: string, key: string, now: string): WorkItemRow {
  return {
    id: newId('local_item'),
    projectId,
    key,
    webAppId: null,
    title,
    description: null,
    status: 'backlog',
    priority: 'normal',
    labels: [],
    ownerHuman: null,
    delegateAgentType: null,
    milestoneId: null,
    createdAt: now,
    updatedAt: now,
  };
}

/**
 * Whatever doesn't come back as a board of version 1 is replaced by the samples. They are stored
 * at once, because their ids are made anew each time and the next request has to find the same
 * ones.
 */
function load(projectId: string): Board {
  const board = recall(BOARD + projectId, jsonOf(maybe(Board)));
  if (board?.version !== 1) {
    const first = seed(projectId);
    save(projectId, first);
    return first;
  }
  if (board.items.some(({ key }) => !key)) {
    // New items stand at the front, so numbering goes from the end to give older ones the lower
    // numbers. With LOCAL-4 between two items without a key, the last gets LOCAL-5 and the first
    // LOCAL-6. toReversed copies the list but not the items, so the board itself gets the keys.
    let next = highestKey(board.items);
    for (const item of board.items.toReversed()) if (!item.key) item.key = `LOCAL-${++next}`;
    save(projectId, board);
  }
  return board;
}

/**
 * Sets a failed write apart from other errors, which localWorkItemRequest throws on.
 */
class NoStorage extends Error {}

function save(projectId: string, board: Board): void {
  if (!keepInBrowser(BOARD + projectId, board)) throw new NoStorage();
}

type Fields = Record<string, unknown>;

/**
 * Copied without a check of their values. The title is missing here because it is trimmed and
 * required, and the id, key and project because a request may not change them.
 */
const EDITABLE = ['description', 'labels', 'ownerHuman', 'delegateAgentType', 'milestoneId'] as const;

/** The fields of a request that the item takes over as they are valid. */
function takeOver(body: Fields): Partial<WorkItemRow> {
  const taken: Fields = {};
  // Only undefined counts as not given; null is taken over and so clears a description.
  for (const key of EDITABLE) if (body[key] !== undefined) taken[key] = body[key];
  // An unknown status or priority is dropped without an error: a new item keeps its default, a
  // changed one what it had.
  if (isStatus(body.status)) taken.status = body.status;
  if (isPriority(body.priority)) taken.priority = body.priority;
  return taken;
}

const NO_TITLE = () => refuse(400, 'bad_request', 'Title is required.');

export function localWorkItemRequest(request: ApiFetchRequest): ApiFetchResult {
  try {
    return answerHere(request);
  } catch (error) {
    if (!(error instanceof NoStorage)) throw error;
    return refuse(0, 'local_storage_unavailable', 'Local preview storage is unavailable.');
  }
}

/**
 * The board is loaded before the verb is looked at, so even a refused action can seed it. An
 * unknown item is refused before its part or verb matters.
 */
function answerHere({ path, method = 'GET', body }: ApiFetchRequest): ApiFetchResult {
  const target = readPath(path);
  if (!target) return refuse(404, 'unsupported_local_route', 'Not a local work-item route.');
  const { projectId, itemId, part } = target;
  const board = load(projectId);
  // Has to run after a change and before the answer. It holds the board, not its list, so it also
  // stores a list that DELETE has put in place.
  const keep = () => save(projectId, board);
  const fields = (body ?? {}) as Fields;
  const verb = method.toUpperCase();
  const unsupported = () =>
    refuse(405, 'unsupported_local_route', 'This action is not available in the local board demo.');

  if (!itemId) {
    if (verb === 'GET') return answer(board.items);
    if (verb !== 'POST') return unsupported();
    const title = String(fields.title ?? '').trim();
    if (!title) return NO_TITLE();
    const key = `LOCAL-${highestKey(board.items) + 1}`;
    // What the request gives comes last, so it wins over the defaults.
    const item = { ...newItem(projectId, title, key, new Date().toISOString()), ...takeOver(fields) };
    board.items.unshift(item);
    keep();
    return answer(item, 201);
  }

  const item = board.items.find(({ id }) => id === itemId);
  if (!item) return refuse(404, 'not_found', `No local work item with id "${itemId}".`);

  // null means that attachments doesn't know the verb.
  if (part === 'attachments') return attachments(verb, board, item, fields, keep) ?? unsupported();
  if (part === 'dispatch' && verb === 'POST') {
    // No work is started; the item only moves to another column.
    Object.assign(item, { status: 'in-progress', updatedAt: new Date().toISOString() });
    keep();
    return answer({ mocked: true, started: false, workItemId: item.id });
  }
  if (part) return unsupported();

  if (verb === 'GET') return answer(item);
  if (verb === 'PATCH') {
    // A title that isn't given stays, while null or blanks count as empty and are refused.
    const title = fields.title === undefined ? item.title : String(fields.title ?? '').trim();
    if (!title) return NO_TITLE();
    Object.assign(item, takeOver(fields), { title, updatedAt: new Date().toISOString() });
    keep();
    return answer(item);
  }
  if (verb === 'DELETE') {
    board.items = board.items.filter(({ id }) => id !== item.id);
    // Otherwise the attachments would stay in storage under an id that no item has.
    delete board.attachments[item.id];
    keep();
    return answer({ deleted: true, id: item.id });
  }
  return unsupported();
}

/**
 * Keeps only a description of each upload: the data is measured and then dropped, and storagePath
 * stays empty.
 */
function attachments(
  verb: string,
  board: Board,
  item: WorkItemRow,
  fields: Fields,
  keep: () => void,
): ApiFetchResult | null {
  const list = board.attachments[item.id] ?? [];
  if (verb === 'GET') return answer(list);
  if (verb !== 'POST') return null;
  const fileName = String(fields.fileName ?? '').trim();
  const data = String(fields.dataBase64 ?? '').replace(/\s/g, '');
  if (!fileName || !data) return refuse(400, 'bad_request', 'File name and file data are required.');
  // Each = at the end fills up for a byte that isn't there. “AAA=” gives 3 × 4 / 4 − 1 = 2 bytes,
  // and “AAA” without it floor(9 / 4) = 2 as well.
  const padding = data.endsWith('==') ? 2 : data.endsWith('=') ? 1 : 0;
  const attachment: AttachmentRow = {
    id: newId('local_attachment'),
    workItemId: item.id,
    fileName,
    storagePath: '',
    mimeType: String(fields.mimeType || 'application/octet-stream'),
    sizeBytes: Math.max(0, Math.floor((3 * data.length) / 4) - padding),
    createdAt: new Date().toISOString(),
  };
  // The list is put back because the first upload starts from an empty one that the board doesn't
  // hold yet.
  board.attachments[item.id] = [attachment, ...list];
  keep();
  return answer(attachment, 201);
}
