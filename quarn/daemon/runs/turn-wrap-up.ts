import { basename, join, relative } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RestorePoint } from '@/common/apps/restore-point';
import type { PageCheckResult, VerifyResult } from '@/common/apps/verify-result';
import { recordOf } from '@/common/daemon/json.pure';
import { wordsOfMessage } from '@/common/mentions/selection-context.pure';
import type { JobRun } from '@/common/records/job-run';
import type { ChangedFile } from '@/common/steps/changed-file';
import { taskToPlan } from '@/common/tasks/planning-request.pure';
import { readAppMarker } from '@/quarn/daemon/apps/app-workspace';
import { noteChangedCode, noteChangedSettings } from '@/quarn/daemon/apps/dev-servers';
import { projectApps, type WithUpstream } from '@/quarn/daemon/apps/resolve-app';
import { rememberChecks, rememberStepOutcome } from '@/quarn/daemon/context/project-memory';
import { type RunJournalEntry, recordRun } from '@/quarn/daemon/context/run-journal';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { gitBin, NO_GIT_MESSAGE } from '@/quarn/daemon/shipping/git-bin';
import { noteMoves } from '@/quarn/daemon/shipping/moved-files';
import {
  changedCode,
  filesNow,
  filesOf,
  isWork,
  recordTurn,
  replacedPictures,
} from '@/quarn/daemon/shipping/turn-record';
import {
  keepPresent,
  lastRestorePoint,
  listPoint,
  managedFolder,
  type Unkept,
} from '@/quarn/daemon/shipping/undo';
import { describeIssues } from '@/quarn/daemon/workbench/page-check';
import type { Touched } from '@/quarn/daemon/workbench/turn-checks';
import { summarizeVerify } from '@/quarn/daemon/workbench/verify';
import { isInside } from '@/system/safe-path';
import { whenAborted } from '@/system/when-aborted';
import { isHalted } from './active-runs';
import { changedFiles, recordChangeSummary, toCardPageCheck } from './change-summary';
import { autoSyncFolder } from './folder-sync';
import { type LiveTurn, type Restorable, tell } from './live-turn';
import { markAgain, putMarkersBack } from './lost-markers';
import { warningCardBlock } from './run-errors.pure';
import type { TurnAgent } from './turn-attempts';
import type { TurnEnd, TurnSnapshot } from './turn-options';

/** The summary of a turn does without it if need be. */
const DECISION_MS = 2_000;

/** Brings the turn's folder up to date, then keeps what is in it: for undo, and to measure the turn against. */
export async function openTurnFolders(turn: LiveTurn): Promise<void> {
  await autoSyncFolder(turn, 'pull');
  await markAgain(turn.daemon, turn.opts);
  const folders = await foldersOf(turn.daemon, turn.opts);
  if (folders.length === 0) return;
  const label = labelOf(turn.opts);
  const keeping = Promise.all(folders.map((folder) => keepPresent(folder, label)));
  await tellWaiting(turn, keeping);
  const points = await keeping;
  turn.before = folders.flatMap((folder, i) => {
    const point = points[i]!;
    return typeof point === 'string' ? [] : [{ folder, point }];
  });
  turn.run.noteWork = async (folder) => {
    await Promise.all(turn.before.filter((place) => place.folder === folder).map(takeAsWork));
  };
  await lookBefore(turn);
  // Now, while the agent has changed nothing yet.
  const why = WHY_UNSAVED.find(([unkept]) => points.includes(unkept));
  if (why) await tell(turn, noWayBack(gitBin() ? why[1] : NO_GIT_MESSAGE));
}

/** Most pages take two seconds. A slow one is looked at while the agent thinks. */
const LOOK_MS = 5_000;

/** Once for each app that somebody has brought along and that runs. */
async function lookBefore({ daemon, services, opts: { webAppId }, before, control }: LiveTurn) {
  const places = before.map(({ folder, point }) => ({ folder, begin: point.ref }));
  const look = webAppId && services.lookBefore?.(daemon, webAppId, places, control.abort.signal);
  if (look) await Promise.race([look.catch(() => {}), sleep(LOOK_MS, undefined, { ref: false })]);
}

/** Where a turn may change code. In the project's folder it may work on any of the apps. */
async function foldersOf(
  from: WithUpstream,
  { cwd, projectId, otherFolders = [] }: Partial<TurnSnapshot>,
): Promise<string[]> {
  const root = managedFolder(cwd);
  if (!root) return [];
  const apps = readAppMarker(root) ? [] : await projectApps(from, projectId, root);
  const others = otherFolders.flatMap(({ folder }) => managedFolder(folder) ?? []);
  return [...new Set([root, ...apps.map(({ path }) => path), ...others])];
}

/**
 * What was asked for: of a message its first line, whatever that looks like ("- bread: 3 €"), since what comes after the owner's
 * words is for the agent. Of a step that came back that is what was said about it.
 */
const labelOf = ({ stepTitle, request, prompt = '' }: Partial<TurnSnapshot>) => {
  const asked = wordsOfMessage(redact(request ?? stepTitle ?? prompt)).trim();
  const [first = ''] = asked.replace(/^```.*?^```\s*/ms, '').split('\n', 1);
  return taskToPlan(asked) || first.replace(/^(?:[#>*-]+\s+)+/, '').trim() || 'a change';
};

const UNSAVED = 'The folder couldn’t be saved as it is now.';
/** The first that holds is told. */
const WHY_UNSAVED: readonly [Unkept, string][] = [
  [
    'unfinished',
    'There is so much in this folder that saving it takes longer than your agent should wait. Your next request goes on with it.',
  ],
  ['full', `${UNSAVED} There is hardly any room left on this computer’s disk.`],
  ['failed', UNSAVED],
];

const noWayBack = (message: string) =>
  warningCardBlock('What your agent changes now can’t be taken back', message).trim();

/** Below that nobody asks what is going on. */
const SLOW_MS = 4_000;

/** Says in the talk what is waited for. */
async function tellWaiting({ sink }: LiveTurn, keeping: Promise<readonly (RestorePoint | Unkept)[]>) {
  const isSlow = await Promise.race([keeping.then(() => false), sleep(SLOW_MS, true, { ref: false })]);
  if (!isSlow) return;
  const stepId = await sink.createStep({
    type: 'tool_call',
    title: 'Save the folder as it is, so that you can go back',
    status: 'in_progress',
    agent: 'brimlet',
    refType: 'restore_point',
  });
  const isKept = (point: RestorePoint | Unkept) => typeof point !== 'string' || point === 'nothing';
  const status = (await keeping).every(isKept) ? 'completed' : 'failed';
  if (stepId) await sink.patchStep(stepId, { status });
}

/**
 * What follows an agent that says it is done: the checks, with a chance to put right what they find, then the record
 * of what has changed. Gives the verdict of the checks when there was one.
 */
export async function closeTurnFolders(
  turn: LiveTurn,
  agent: TurnAgent,
): Promise<Pick<TurnEnd, 'checked' | 'completionSummary'>> {
  const change = await measure(turn);
  const gate = change.touched.length > 0 && isChecked(turn) ? await runGate(turn, agent, change) : undefined;
  if (turn.control.stopped) return {};
  await emitChangeSummary(turn, agent, gate?.change ?? change, gate).catch((error) => {
    console.warn('[Brimlet Code] Could not record what a turn changed:', error);
  });
  if (!gate) return {};
  const { verify, reply } = gate;
  const checked = verify.ran ? { gateFailed: !verify.ok, summary: summarizeVerify(verify) } : undefined;
  return { checked, ...(reply && { completionSummary: reply }) };
}

/** Takes what is in the folders for the agent's work: previews show it, and what changes while nobody works is the work of people. */
export async function takeStock({ before, delivered, control }: LiveTurn): Promise<void> {
  if (control.left) return;
  await putMarkersBack(before);
  await Promise.all(before.map(takeAsWork));
  const works = before.flatMap(({ folder, point, files }) =>
    files ? [{ folder, start: point.ref, end: files }] : [],
  );
  // What one folder lost may have come into another.
  if (works.length < before.length) return;
  await noteMoves(works, delivered).catch((error) => {
    console.warn('[Brimlet Code] Could not note which files a turn has moved:', error);
  });
}

/** The same at the next start for turns whose agents ended with the app, before anything else begins in their folders. */
export async function takeStockOfLeft(from: WithUpstream, jobs: readonly JobRun[]): Promise<void> {
  for (const { optsSnapshot, updatedAt } of jobs) {
    const turn: Partial<TurnSnapshot> = recordOf(optsSnapshot);
    const places = (await foldersOf(from, turn)).map(async (folder) => {
      const point = await lastRestorePoint(folder);
      if (point)
        await takeAsWork({ folder, point: { ...point, at: updatedAt || point.at, label: labelOf(turn) } });
    });
    await Promise.all(places);
  }
}

async function takeAsWork(place: Restorable): Promise<void> {
  const { folder, point } = place;
  try {
    // They lie in no version, so the files say nothing of them.
    noteChangedSettings(folder);
    const now = await filesNow(folder);
    if (!now || now === place.files) return;
    const before = place.files ?? (await filesOf(folder, point.ref));
    place.files = now;
    if (now !== before) {
      if ((await changedCode(folder, before, now)).length > 0)
        noteChangedCode(folder, { withPictures: await replacedPictures(folder, before, now) });
      await listPoint(folder, point);
    }
    await recordTurn(folder, point.ref, now, Date.parse(point.at));
  } catch (error) {
    console.warn(`[Brimlet Code] Could not record what a turn left in ${folder}:`, error);
  }
}

/** An answer has nothing to check, and a plan has steps of its own for that. */
const isChecked = ({ key, opts }: LiveTurn) =>
  Boolean(opts.cwd) && opts.verify !== false && !opts.subtaskId && !key.startsWith('channel:');

interface Gate {
  /** What the turn has changed by then. */
  change: Change;
  verify: VerifyResult;
  page?: PageCheckResult;
  fixes: number;
  /** Of the last fix. */
  reply?: string;
}

const MAX_FIXES = 2;

async function runGate(turn: LiveTurn, agent: TurnAgent, first: Change): Promise<Gate | undefined> {
  const { services, opts, control } = turn;
  if (!services.verify || !opts.cwd) return undefined;
  let change = first;
  let reply: string | undefined;
  for (let fixes = 0; ; fixes++) {
    const verify = await checkFolder(turn, opts.cwd, change);
    if (!verify || isHalted(control)) return undefined;
    const page = await lookAtPage(turn, change);
    const found = { change, verify, page, fixes, reply };
    // Where nothing could run there is nothing to put right.
    const isFine = (verify.ok || !verify.ran) && (toCardPageCheck(page)?.ok ?? true);
    if (isFine || fixes === MAX_FIXES || isHalted(control)) return found;
    const fix = await agent.correct(fixPrompt(verify, page)).finally(() => takeStock(turn));
    reply = fix.reply ?? reply;
    change = await measure(turn);
    if (fix.report) await tell(turn, fix.report);
    if (fix.error || isHalted(control)) return { ...found, change, fixes: fixes + 1, reply };
  }
}

async function checkFolder(
  { daemon, services, sink, opts, control }: LiveTurn,
  folder: string,
  { touched }: Change,
) {
  const stepId = await sink.createStep({
    type: 'tool_call',
    // What follows an answer belongs to it, not to the next one.
    messageId: sink.lastMessageId?.(),
    title: 'Verify the work',
    status: 'in_progress',
    agent: 'brimlet',
    refType: 'verify',
  });
  const { signal } = control.abort;
  const work = { folder, webAppId: opts.webAppId, touched };
  const verify = await services.verify?.(daemon.upstream, work, signal).catch((error) => {
    console.warn('[Brimlet Code] The checks of a turn could not run:', error);
    return undefined;
  });
  // What a stop broke off has found nothing.
  const found = control.stopped ? undefined : verify;
  const status = found ? checkStatus(found) : 'cancelled';
  if (stepId) await sink.patchStep(stepId, { status, ...(found && { output: { ...found } }) });
  return found;
}

function checkStatus({ ok, ran, note }: VerifyResult) {
  if (!ok) return 'failed';
  // Nor does the work count as checked where something fails that did so before.
  return ran && !note ? 'completed' : 'skipped';
}

async function lookAtPage(turn: LiveTurn, { touched }: Change): Promise<PageCheckResult | undefined> {
  const { daemon, services, sink, opts, run, control } = turn;
  const { signal } = control.abort;
  const { webAppId } = opts;
  const look = webAppId && services.checkPage?.(daemon, { webAppId, touched, since: run.startedAt }, signal);
  // An app can take as long to start as a first build, and a stop doesn't wait for it.
  const page = look ? await Promise.race([look.catch(() => undefined), whenAborted(signal)]) : undefined;
  if (!page || signal.aborted) return undefined;
  await sink.createStep({
    type: 'tool_call',
    messageId: sink.lastMessageId?.(),
    title: 'Look at the app',
    status: page.ok || page.unavailable ? 'completed' : 'failed',
    agent: 'brimlet',
    refType: 'page_check',
    output: { ...page },
  });
  if (page.screenshotPath) {
    await sink.createArtifact({
      kind: 'image',
      location: 'local',
      title: 'How the app looks',
      localPath: page.screenshotPath,
      refType: 'page_check',
    });
  }
  return page;
}

const MAX_FINDING = 4_000;

function fixPrompt(verify: VerifyResult, page: PageCheckResult | undefined): string {
  const findings = verify.checks
    .filter(({ ok }) => !ok)
    .map(({ name, command, output }) => `${name} (\`${command}\`):\n${output.slice(-MAX_FINDING)}`);
  const issues = page && describeIssues(page);
  if (issues) findings.push(`The running page at ${page.url}:\n${issues}`);
  return [
    'Your change was checked, and this is what the checks found. Put it right in the code, not in the checks, and change nothing else. What the owner asked for stays, also where a check fails because of it. The owner has your answer already: say only what you put right.',
    ...findings,
  ].join('\n\n');
}

interface Change {
  /** Without those of the steps at work beside it. */
  files: ChangedFile[];
  /** Where they are. */
  touched: Touched[];
  /** The most changed repository stands for the turn: it is the one that undo is wanted for. */
  main?: Restorable;
}

/** Whether a file that has changed is another step's. Who has no files of their own may have changed any. */
function isOthers({ run: { claims, othersClaims }, edited }: LiveTurn, path: string): boolean {
  const isAmong = (claimed: readonly string[]) => claimed.some((place) => isInside(place, path));
  return claims.length > 0 && !isAmong(claims) && isAmong(othersClaims) && !edited.has(path);
}

async function measure(turn: LiveTurn): Promise<Change> {
  const { before, edited } = turn;
  const { cwd } = turn.opts;
  const changes = await Promise.all(before.map(({ folder, point }) => changedFiles(folder, point.ref)));
  const most = changes.reduce((best, { length }, i) => (length > (changes[best]?.length ?? 0) ? i : best), 0);
  const [root] = before;
  // Two apps have files of the same name.
  const files = changes.flatMap((changed, i) => {
    const { folder } = before[i]!;
    const shown = before[i] === root ? '' : basename(folder);
    return changed
      .filter(({ path }) => !isOthers(turn, join(folder, path)))
      .map((file) => ({ ...file, path: join(shown, file.path) }));
  });
  const touched: Touched[] = before.map(({ folder, point }, i) => {
    const changed = changes[i]!.map(({ path }) => path).filter(isWork);
    return { folder, begin: point.ref, files: changed };
  });
  // Where nothing was kept the agent's word is all there is.
  if (before.length === 0 && cwd) {
    const inside = [...edited].filter((path) => isInside(cwd, path)).map((path) => relative(cwd, path));
    touched.push({ folder: cwd, files: inside.filter(isWork) });
  }
  return { files, touched: touched.filter(({ files }) => files.length > 0), main: before[most] };
}

async function emitChangeSummary(
  turn: LiveTurn,
  agent: TurnAgent,
  { files, main }: Change,
  gate: Gate | undefined,
): Promise<void> {
  const { daemon, services, opts, run, sink } = turn;
  const { verify, page } = gate ?? {};
  if (main) {
    const { conversationId, projectId } = opts;
    const decision = conversationId
      ? await Promise.race([
          services.latestDecision?.(daemon.upstream, conversationId, projectId).catch(() => undefined),
          sleep(DECISION_MS, undefined, { ref: false }),
        ])
      : undefined;
    await recordChangeSummary(sink, main.folder, { point: main.point, files, verify, page, decision });
  }
  if (opts.cwd && main && (files.length > 0 || opts.subtaskId)) {
    await remember(turn, opts.cwd, files.length, gate);
  }
  const { adapter, model, effort } = agent.slot;
  await recordRun({
    at: Date.now(),
    preamble: agent.fingerprint(),
    role: opts.role || 'pm',
    agent: adapter.id,
    model,
    effort,
    ms: Date.now() - run.startedAt,
    gate: gateWord(gate),
    fixes: gate?.fixes ?? 0,
    step: Boolean(opts.subtaskId),
  });
}

async function remember({ opts }: LiveTurn, folder: string, files: number, gate: Gate | undefined) {
  const word = gateWord(gate);
  await rememberStepOutcome(folder, {
    title: opts.stepTitle || 'A change',
    role: opts.role || 'pm',
    app: opts.appName,
    outcome: word === 'failed' || word === 'unproven' ? word : 'done',
    files,
  });
  if (gate) {
    await rememberChecks(
      folder,
      gate.verify.checks.map(({ name }) => name),
    );
  }
}

function gateWord(gate: Gate | undefined): RunJournalEntry['gate'] {
  if (!gate) return 'skipped';
  const { verify, page } = gate;
  if (!verify.ok || toCardPageCheck(page)?.ok === false) return 'failed';
  return verify.ran ? 'passed' : verify.unverifiable ? 'unproven' : 'skipped';
}
