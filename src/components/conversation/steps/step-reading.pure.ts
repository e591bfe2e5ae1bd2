import { type VerifyView, verifyViewOf } from '@/common/apps/verify-result';
import { firstText, isRecord } from '@/common/daemon/json.pure';
import { fileNameOf } from '@/common/files/path-text.pure';
import type { ConversationStep } from '@/common/records/conversation';
import { argsOf, basename, commandSegments, scriptIn } from '@/common/steps/shell-words.pure';
import { stepResource } from '@/common/steps/step-resource.pure';
import { stripStepAnsi } from '@/common/text/terminal-text.pure';

/** What one step says of itself: its title, its change line by line, and what there is to read when it is opened. */

/** Gives the step with all that was recorded of it; lists leave the long parts out. */
export type LoadStepDetail = (step: ConversationStep) => Promise<ConversationStep | null | undefined>;

const stripAnsi = stripStepAnsi;

type Fields = Record<string, unknown>;

const textOf = (...values: unknown[]): string | null => {
  return firstText(...values) ?? null;
};

export const commandOfStep = (input: Fields | null | undefined) => textOf(input?.command, input?.cmd);

/** Titles come with the step, made where it was recorded. Only one of them was once too bold for what it tells. */
export function displayStepTitle(step: Pick<ConversationStep, 'title' | 'input'>): string {
  const title = step.title?.trim() || 'Worked on something';
  if (title.toLowerCase() !== 'edit text in a file') return title;
  const command = commandOfStep(step.input);
  return (command && titleOfReading(command, step)) || title;
}

const IN_PLACE = /^(?:--in-place|-[a-z]*i)/i;
const FILE = /\.[a-z\d]{1,10}$/i;
const RECORDS = /\bbrimlet\s+(?:task\s+show|(?:artifact|decision|doc|requirement|goal)\s+list)\b/i;

/** `sed` and `awk` edit only when told to; mostly agents read with them. */
function titleOfReading(command: string, step: Pick<ConversationStep, 'input'>): string | null {
  const calls = callsIn(command);
  const editors = calls.filter(([program = '']) => ['sed', 'awk', 'gawk'].includes(basename(program)));
  const edits = editors.some(([program = '', ...args]) =>
    basename(program) === 'sed'
      ? args.some((arg) => IN_PLACE.test(arg))
      : args.some((arg, at) => arg === '-i' && args[at + 1] === 'inplace'),
  );
  if (editors.length === 0 || edits) return null;

  const files = calls.flatMap(([, ...args]) =>
    args.map((arg) => arg.replace(/(?<!["'])["']+$/, '')).filter(isFile),
  );
  if (files.length > 0 && RECORDS.test(command)) return 'Review project instructions and records';
  const resource = stepResource(step);
  if (resource?.kind === 'skill') return `Read the ${resource.label} skill`;
  if (resource?.kind === 'reference') return `Read ${resource.label}`;
  if (files.length > 1) return 'Read project files';
  return files[0] ? `Read ${fileNameOf(files[0])}` : 'Read text from a file';
}

const isFile = (word: string) => FILE.test(word) && !word.startsWith('-');

/** Every program a command line calls, with its arguments; also what a shell is handed as one text. */
function callsIn(command: string): string[][] {
  return commandSegments(command).flatMap((segment) => {
    const words = argsOf(segment);
    const [program = '', ...args] = words;
    const script = scriptIn(basename(program), args);
    return script ? commandSegments(script).map(argsOf) : [words];
  });
}

const marked = (mark: string, text: string) => text.split('\n').map((line) => `${mark} ${line}`);

/** An edit as lines that begin with "- " and "+ "; null when the input tells of none. */
export function buildDiffLines(input: Fields | null | undefined): string[] | null {
  if (!input) return null;
  const replaced = replacement(input);
  if (replaced) return replaced;
  if (Array.isArray(input.edits)) {
    const lines = input.edits.flatMap((edit: unknown) => replacement(edit as Fields) ?? []);
    if (lines.length > 0) return lines;
  }
  // The end of its last line begins no other.
  return typeof input.content === 'string' ? marked('+', input.content.replace(/\n$/, '')) : null;
}

function replacement(edit: Fields | null | undefined): string[] | null {
  const { old_string: before, new_string: after } = edit ?? {};
  if (typeof before !== 'string' || typeof after !== 'string') return null;
  return [...marked('-', before), ...marked('+', after)];
}

/** How many lines an edit brought and took; null when it tells of none. */
export function editLineCounts(input: Fields | null | undefined): { added: number; removed: number } | null {
  const lines = buildDiffLines(input);
  const added = lines?.filter((line) => line.startsWith('+')).length ?? 0;
  return lines && { added, removed: lines.length - added };
}

export interface StepDetail {
  command: string | null;
  description: string | null;
  path: string | null;
  error: string | null;
  verify: VerifyView | null;
  output: string | null;
  /** Everything else that was recorded, when there is nothing better to show. */
  raw: string | null;
}

const TOLD_ELSEWHERE: ReadonlySet<string> = new Set([
  'brimlet_tool',
  'brimlet_subagent',
  'brimlet_verify',
  'brimlet_resource',
  'command',
  'cmd',
  'description',
  'file_path',
  'path',
  'filePath',
  'timeout',
  'run_in_background',
]);

export function readStep(step: Pick<ConversationStep, 'input' | 'output' | 'error'>): StepDetail {
  const { input, output } = step;
  const command = commandOfStep(input);
  const path = textOf(input?.file_path, input?.path, input?.filePath);
  const error = textOf(stripAnsi(textOf(step.error) ?? ''));
  const printed = ['stdout', 'stderr', 'output', 'result'].flatMap((key) => textOf(output?.[key]) ?? []);
  const shown = textOf(stripAnsi(printed.join('\n')));
  const bare = !command && !path && !shown && !error;
  return {
    command,
    description: textOf(input?.description),
    path,
    error,
    verify: verifyViewOf(output?.brimlet_verify),
    output: shown,
    raw: bare ? rawView({ ...input, ...output }) : null,
  };
}

function rawView(fields: Fields): string | null {
  const entries = Object.entries(fields).filter(
    ([key, value]) => !TOLD_ELSEWHERE.has(key) && !isEmpty(value) && !isNamed(value),
  );
  const [only] = entries;
  if (!only) return null;
  if (entries.length === 1 && typeof only[1] === 'string') return only[1];
  return JSON.stringify(Object.fromEntries(entries), null, 2);
}

const isEmpty = (value: unknown) =>
  value === null ||
  value === undefined ||
  (typeof value === 'string' && value.trim() === '') ||
  (typeof value === 'object' && Object.keys(value).length === 0);

/** A record that the step's own title names already. */
const isNamed = (value: unknown) => isRecord(value) && Object.keys(value).sort().join() === 'id,title';

/** Whether an error says only what the output says already. */
export function echoesOutput(error: string | null, output: string | null): boolean {
  const [a, b] = [error, output].map((text) => text?.trim().replace(/…$/, '').trim() ?? '');
  return Boolean(a && b && (a.startsWith(b) || b.startsWith(a)));
}
