import { recordOf } from '@/common/daemon/json.pure';
import type { ConversationMessage, ConversationStep } from '@/common/records/conversation';
import { isSettledStep } from '@/common/steps/conversation-records';
import { stepResource } from '@/common/steps/step-resource.pure';
import { isStatusMessage } from '@/common/steps/talk.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { stepFilePaths } from './step-files.pure';

/** How the many steps of an agent become a few lines that can be read: which reply they led to, what they add up to. */

/** The steps that no reply tells about yet. */
export const LIVE = '__live__';

const times = new WeakMap<object, number>();
/** When a record was made; NaN when it doesn't say. Long conversations ask this again for every new step. */
export function timeOf(record: { created_at?: string | null }): number {
  let time = times.get(record);
  if (time === undefined) {
    time = readTime(record.created_at);
    times.set(record, time);
  }
  return time;
}

type Timed = Pick<ConversationStep, 'message_id' | 'created_at'>;

type Said = Pick<ConversationMessage, 'id' | 'role' | 'created_at' | 'message_type'>;

/** Brimlet tells how a run ended. */
const isEnd = (message: Said) => message.role === 'system' && isStatusMessage(message);

/**
 * Answers for any step which reply it led to: its own, else the first that was written after it. Work that was cut off
 * led to none and stays with what was said last before its run ended or a person went on.
 */
export function replyFinder(messages: readonly Said[]): (step: Timed) => string {
  const said = messages
    .filter((message) => !Number.isNaN(timeOf(message)))
    .sort((a, b) => timeOf(a) - timeOf(b));
  const isReply = (message: Said) => message.role !== 'user' && !isEnd(message);
  const replies = new Set(said.filter(isReply).map(({ id }) => id));
  return (step) => {
    if (step.message_id && replies.has(step.message_id)) return step.message_id;
    const time = timeOf(step);
    if (Number.isNaN(time)) return LIVE;
    let from = 0;
    let to = said.length;
    while (from < to) {
      const middle = (from + to) >> 1;
      if (timeOf(said[middle]!) < time) from = middle + 1;
      else to = middle;
    }
    // Nothing is cut off by the request that it is done for.
    while (said[from]?.role === 'user' && (from === 0 || timeOf(said[from]!) === time)) from++;
    const next = said[from];
    if (!next || isReply(next)) return next?.id ?? LIVE;
    let last = from - 1;
    while (last > 0 && isEnd(said[last]!)) last--;
    // What is over isn't under way, also where what was said before isn't there yet.
    return (said[last] ?? next).id;
  };
}

/** The steps under the reply they led to, each list in the order given. */
export function groupStepsByReply<S extends Timed>(
  steps: readonly S[],
  messages: readonly Said[],
): Map<string, S[]> {
  return groupBy(steps, replyFinder(messages));
}

export function groupBy<T>(list: readonly T[], keyOf: (entry: T) => string): Map<string, T[]> {
  const groups = new Map<string, T[]>();
  for (const entry of list) {
    const key = keyOf(entry);
    const group = groups.get(key);
    if (group) group.push(entry);
    else groups.set(key, [entry]);
  }
  return groups;
}

/** The step that an agent is on. */
export const stepUnderWay = (steps: readonly ConversationStep[]): ConversationStep | undefined =>
  steps.findLast((step) => !isSettledStep(step));

const STEP_KINDS = [
  'mcp',
  'skill',
  'reference',
  'read',
  'write',
  'command',
  'configure',
  'publish',
  'knowledge',
  'other',
] as const;
export type StepKind = (typeof STEP_KINDS)[number];

const KIND_OF_TYPE: ReadonlyMap<string, StepKind> = new Map([
  ['mcp_call', 'mcp'],
  ['tool_call', 'read'],
  ['command', 'command'],
  ['file_edit', 'write'],
  ['infra_action', 'configure'],
  ['app_action', 'configure'],
  ['deployment', 'publish'],
]);

const BY_BRIMLET: ReadonlySet<string> = new Set([
  'change_summary',
  'restore_point',
  'provider',
  'verify',
  'page_check',
]);

const KNOWLEDGE = /^\s*(?:recorded (?:decision|memory)|(?:created|updated) document|saved memory)/i;

type KindSource = Pick<ConversationStep, 'type' | 'title' | 'input' | 'ref_type'>;

export function kindOfStep(step: KindSource): StepKind {
  // Brimlet checks the work and adds it up; the team looked at nothing for it.
  if (BY_BRIMLET.has(step.ref_type ?? '')) return 'other';
  if (KNOWLEDGE.test(step.title ?? '') || step.ref_type?.startsWith('agent_created_')) return 'knowledge';
  // An account is used, or asked for: only its owner sets one up.
  if (step.ref_type === 'connection') return recordOf(step.input).action === 'execute' ? 'mcp' : 'other';
  return stepResource({ input: step.input })?.kind ?? KIND_OF_TYPE.get(step.type) ?? 'other';
}

/** The kind that a group is marked with: the rarest work in it says most. */
export function groupKind(steps: readonly KindSource[]): StepKind {
  const kinds = new Set(steps.map(kindOfStep));
  return STEP_KINDS.find((kind) => kinds.has(kind)) ?? 'other';
}

const PHRASES: readonly [kind: StepKind, verb: string, one: string, many: string][] = [
  ['mcp', 'used', 'connected tool', 'connected tools'],
  ['skill', 'followed', 'skill', 'skills'],
  ['reference', 'read', 'reference', 'references'],
  ['read', 'looked at', 'thing', 'things'],
  ['write', 'changed', 'file', 'files'],
  ['command', 'ran', 'command', 'commands'],
  ['configure', 'set up', 'thing', 'things'],
  ['publish', 'published', 'time', 'times'],
];

const count = (number: number, one: string, many: string) => `${number} ${number === 1 ? one : many}`;

/** Whoever went on after a stop has not been stopped. */
export const wasStopped = (steps: readonly Pick<ConversationStep, 'status'>[]): boolean =>
  steps.findLast(({ status }) => status === 'cancelled' || status === 'completed')?.status === 'cancelled';

/** "1 failure", "stopped": what no summary may leave out. */
function troublesOf(steps: readonly Pick<ConversationStep, 'status' | 'ref_type'>[]): string[] {
  // The summary of a change only repeats what failed before it.
  const failures = steps.filter(
    ({ status, ref_type }) => status === 'failed' && ref_type !== 'change_summary',
  ).length;
  return [
    ...(failures > 0 ? [count(failures, 'failure', 'failures')] : []),
    ...(wasStopped(steps) ? ['stopped'] : []),
  ];
}

/** "Looked at 3 things · changed 2 files · 1 failure" */
export function summarise(steps: readonly (KindSource & Pick<ConversationStep, 'status'>)[]): string {
  if (steps.length === 0) return 'No work recorded';
  const things = new Map<StepKind, Set<unknown>>();
  for (const step of steps) {
    const kind = kindOfStep(step);
    if (!things.has(kind)) things.set(kind, new Set());
    // A file that was changed twice is one file.
    const files = kind === 'write' ? stepFilePaths(step.input) : [];
    for (const thing of files.length > 0 ? files : [step]) things.get(kind)!.add(thing);
  }
  const phrases = PHRASES.flatMap(([kind, verb, one, many]) => {
    const number = things.get(kind)?.size;
    return number ? `${verb} ${count(number, one, many)}` : [];
  });
  if (phrases.length === 0) phrases.push(count(steps.length, 'step', 'steps'));
  const text = [...phrases, ...troublesOf(steps)].join(' · ');
  return text.charAt(0).toUpperCase() + text.slice(1);
}

/** Something the agent said between its steps. */
export interface WorkNote {
  id: string;
  text: string;
  at: string;
}

/** What some steps add up to, where a page has words and signs of its own for it. */
export type Wording = (steps: readonly ConversationStep[]) => GroupWords;
export interface GroupWords {
  label: string;
  tone?: WorkTone;
}
export type WorkTone = 'deploy' | 'check' | 'change' | 'connect' | 'plan' | 'work';

export const plainWording: Wording = (steps) => ({ label: summarise(steps) });

export type WorkLogEntry =
  | { kind: 'note'; key: string; note: WorkNote }
  | { kind: 'step'; key: string; step: ConversationStep }
  | ({ kind: 'group'; key: string; steps: ConversationStep[] } & GroupWords);

/** Lays steps and notes out in time. Ordinary steps fold into groups; a failure always stands by itself. */
export function segmentWorkLog(
  steps: readonly ConversationStep[],
  notes: readonly WorkNote[] = [],
  wording: Wording = plainWording,
): WorkLogEntry[] {
  const events = [
    ...notes.map((note) => ({ at: readTime(note.at), note, step: null })),
    ...steps.map((step) => ({ at: timeOf(step), note: null, step })),
  ]
    .filter(({ at }) => !Number.isNaN(at))
    .sort((a, b) => a.at - b.at);

  const entries: WorkLogEntry[] = [];
  let run: ConversationStep[] = [];
  const flush = () => {
    const [first] = run;
    if (!first) return;
    if (run.length === 1) entries.push({ kind: 'step', key: first.id, step: first });
    else entries.push({ kind: 'group', key: `group:${first.id}`, ...wording(run), steps: run });
    run = [];
  };
  for (const { note, step } of events) {
    if (step && step.status !== 'failed') {
      run.push(step);
      continue;
    }
    flush();
    if (note) entries.push({ kind: 'note', key: note.id, note });
    else entries.push({ kind: 'step', key: step.id, step });
  }
  flush();
  return entries;
}

const plain = (text: string) => text.trim().replace(/\s+/g, ' ').toLowerCase();

/** The one group of a log whose heading says the same already: its steps need no second heading. */
export function redundantSoleGroup(
  entries: readonly WorkLogEntry[],
  label: string,
): Extract<WorkLogEntry, { kind: 'group' }> | null {
  const [only] = entries;
  if (entries.length !== 1 || only?.kind !== 'group' || only.steps.length === 0) return null;
  return plain(only.label) === plain(label) ? only : null;
}
