import { statSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import type { TurnStart } from '@/common/daemon/routes/conversations';
import { resolveAppFolder, resolveProjectWorkspace } from '@/quarn/daemon/apps/resolve-app';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { runStructuredTurn, stopStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import { readFolderScope } from '@/quarn/daemon/server/project-scope';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import type { Fields, TypedRequest, TypedResponse } from '@/quarn/daemon/server/terms';
import type { Call, DaemonParts } from '@/quarn/daemon/server/types';
import { stateList } from '@/system/state-list';

/** What the routes that start a turn have in common. */

interface Start {
  stopped: boolean;
  projectId?: string;
  /** The projects that were paused before it was known whose turn this is. */
  paused: Set<string>;
  /** The app ends. */
  isTooLate?: boolean;
  /** Only while it waits for another turn of its thread. */
  cancel?: () => void;
}

/** Turns that are being got ready. A run stands in its registry only once it has started. */
const preparing = new Map<string, Start>();

/** A turn that shares its folder and the agent's session with others. */
export interface ThreadTurn {
  thread: string;
  projectId?: string;
  /** Another computer is at work in the thread: ends when that does. */
  elsewhere?: Promise<unknown>;
  /** Called once those before it are over. */
  gather(): Promise<RunTurnOpts>;
  /** Called when there are any. What it gives is called when the turn is stopped before it begins. */
  wait(): () => void;
}

/**
 * Starts one turn under a key, however often it is asked for at once. `prepare` gathers what the turn needs; when it
 * gives nothing, it has answered the request with the reason.
 */
export async function startOnce(
  daemon: DaemonParts,
  key: string,
  prepare: () => Promise<RunTurnOpts | ThreadTurn | undefined>,
): Promise<'started' | 'refused' | 'busy'> {
  if (preparing.has(key) || isRunActive(key)) return 'busy';
  const own: Start = { stopped: false, paused: new Set() };
  preparing.set(key, own);
  const begin = (opts: RunTurnOpts) => {
    const end = runStructuredTurn(daemon, opts);
    preparing.delete(key);
    if (own.stopped) stopStructuredTurn(key);
    return end;
  };
  try {
    const turn = await prepare();
    if (!turn) return 'refused';
    own.projectId = turn.projectId;
    if (own.paused.has(turn.projectId ?? '')) own.stopped = true;
    if ('thread' in turn) await joinThread(own, turn, begin);
    else void begin(turn);
    // It was stopped before it had to wait.
    if (own.stopped && own.cancel) stopTurnUnder(key);
    return 'started';
  } finally {
    if (!own.cancel) preparing.delete(key);
  }
}

/** The last turn of each thread, until it is over. */
const threads = new Map<string, Promise<unknown>>();

/** For the end of the app: what still waits begins no more. */
export function beginNoMore(): void {
  for (const start of preparing.values()) start.isTooLate = true;
}

/** Resolves when the turn has begun, or has to wait. */
async function joinThread(
  own: Start,
  { thread, elsewhere, gather, wait }: ThreadTurn,
  begin: (opts: RunTurnOpts) => Promise<unknown>,
): Promise<void> {
  const here = threads.get(thread);
  const before = here || elsewhere ? Promise.all([here, elsewhere]) : undefined;
  const begun = Promise.resolve(before).then(async () => {
    if (own.isTooLate || (own.cancel && own.stopped)) return {};
    own.cancel = undefined;
    return { end: begin(await gather()) };
  });
  const over = begun.then(({ end }) => end).catch(() => {});
  threads.set(thread, over);
  void over.then(() => threads.get(thread) === over && threads.delete(thread));
  if (before) own.cancel = wait();
  else await begun;
}

/** A call that asks for a turn, whose body has the fields that `T` names. */
interface Starting<T> {
  request: TypedRequest<T>;
  response: TypedResponse<TurnStart>;
  daemon: DaemonParts;
}

export type TurnFields<C> = C extends Starting<infer T> ? Fields<T> : never;

/**
 * What pages have sent from their lists of waiting messages. One that was left before it heard so sends it again, and so
 * does one whose browser was killed before it had written down that it did.
 */
const sent = stateList('sent-messages.json', (value): value is string => typeof value === 'string');
const SENT_KEPT = 200;

type Started = Awaited<ReturnType<typeof startOnce>>;

/** By what they are known again: those that are being started. */
const starting = new Map<string, Promise<Started>>();

/** Starts what a page has sent once, also when another window sends it at the same moment: both hear that it has begun. */
async function startSent(waitingId: string, start: () => Promise<Started>): Promise<Started> {
  if (sent.get().includes(waitingId)) return 'started';
  const twin = starting.get(waitingId);
  if (twin && (await twin) === 'started') return 'started';
  const own = start();
  starting.set(waitingId, own);
  try {
    if ((await own) === 'started') sent.set([...sent.get(), waitingId].slice(-SENT_KEPT));
    return await own;
  } finally {
    starting.delete(waitingId);
  }
}

/** Answers a page that asks for a turn. The request ends as soon as the turn runs. */
export async function startTurnUnder<T>(
  key: string,
  call: Starting<T>,
  prepare: (body: Fields<T>) => Promise<RunTurnOpts | ThreadTurn | undefined>,
): Promise<void> {
  const { response } = call;
  const body = await sentFields(call);
  const waitingId = textOf(recordOf(body).waitingId);
  const begin = () => startOnce(call.daemon, key, () => prepare(body));
  const start = await (waitingId ? startSent(waitingId, begin) : begin());
  if (start === 'busy') refuseTurn(response, 'agent_busy');
  if (start === 'started') sendData(response, { started: true, supported: true });
}

/** Ends a turn, also one that is about to start: pages offer to stop it as soon as they have asked for it. */
export function stopTurnUnder(key: string): boolean {
  const soon = preparing.get(key);
  if (soon) soon.stopped = true;
  if (soon?.cancel) {
    preparing.delete(key);
    soon.cancel();
  }
  return stopStructuredTurn(key) || soon !== undefined;
}

/** The keys of those that are about to start. */
export const turnsToCome = (): string[] => [...preparing.keys()];

/** Ends the turns that are about to start, also those that wait for another one: all of them, or those of a project. */
export function stopTurnsToCome(projectId?: string): void {
  for (const [key, start] of [...preparing]) {
    if (projectId === undefined || start.projectId === projectId) stopTurnUnder(key);
    else start.paused.add(projectId);
  }
}

/** Pages read a refusal as data, and word it themselves where it brings no `message`. */
export function refuseTurn(
  response: TypedResponse<TurnStart>,
  reason: NonNullable<TurnStart['reason']> | 'unsupported',
  message?: string,
): undefined {
  const why = reason === 'unsupported' ? { supported: false } : { reason };
  sendData(response, { started: false, ...why, message });
  return undefined;
}

/** Where the agent works: the folder that was named unless it is another project's, else the app's, else the project's. */
export async function folderForTurn(
  call: Call,
  { cwd, webAppId, projectId }: { cwd?: string; webAppId?: string; projectId?: string },
): Promise<string | undefined> {
  const owner = readFolderScope(cwd).projectId;
  if (cwd && (!projectId || !owner || owner === projectId)) return cwd;
  return webAppId ? resolveAppFolder(call, webAppId) : resolveProjectWorkspace(call, projectId);
}

/** The folder if it is there: no agent could start in another. A relative path would be one of the app's own. */
export function existingFolder(folder: string | undefined): string {
  if (folder && isAbsolute(folder) && statSync(folder, { throwIfNoEntry: false })?.isDirectory())
    return folder;
  const missing = folder
    ? `There is no folder ${folder} on this computer`
    : 'This project has no folder on this computer yet';
  const message = `${missing}. Set up a folder for it in Brimlet, then try again.`;
  throw new Refusal(message, 409, 'folder_unavailable');
}
