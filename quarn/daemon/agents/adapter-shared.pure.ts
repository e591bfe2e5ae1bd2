import { anyText, isRecord, proseIn, recordOf, textOf } from '@/common/daemon/json.pure';
import { cutText } from '@/common/text/text-clamp.pure';
import { redact } from '@/quarn/daemon/server/redact.pure';
import type { AgentCommand } from './adapter-types';

/** Tools change their output between versions, so every field is read through a check. */
export type JsonRecord = Record<string, unknown>;

export { anyText, isRecord, proseIn, recordOf };
export const asList = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

export const numberIn = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

/** The object without its absent members, so that "nothing" is one thing everywhere. */
export function present<T extends object>(value: T): T {
  for (const key of Object.keys(value) as (keyof T)[]) if (value[key] === undefined) delete value[key];
  return value;
}

/** A text as it stands, anything else as JSON. */
export function asText(value: unknown): string {
  if (typeof value === 'string') return value;
  try {
    return JSON.stringify(value ?? '') ?? String(value);
  } catch {
    return String(value);
  }
}

/** What a tool returned, in its words: some comes in blocks, and a picture among them is nothing to read. */
export function returnedText(output: unknown): string {
  const blocks = isRecord(output) ? output.content : output;
  const isInBlocks = Array.isArray(blocks) && blocks.every((block) => anyText(recordOf(block).type));
  return isInBlocks ? blocks.flatMap(({ text }) => anyText(text) ?? []).join('\n') : asText(output);
}

/** The sentence inside a failure; providers wrap theirs in one or two layers. */
export function asErrorText(value: unknown): string {
  if (isRecord(value)) {
    const sentence =
      textOf(value.message) ??
      textOf(recordOf(value.data).message) ??
      textOf(value.error) ??
      textOf(value.detail) ??
      textOf(recordOf(value.error).message);
    if (sentence) return sentence;
  }
  return asText(value);
}

/** A provider's refusal behind its status, which says why where the words don't, as in "User not found." */
export const providerRefusal = (status: number | undefined, refusal: unknown): string =>
  [status, asErrorText(refusal)].filter(Boolean).join(' ');

export function trunc(value: unknown, n: number): string {
  return cutText(asText(value ?? ''), n);
}

/** A title in an agent's or a tool's own words. */
export const ownTitle = (text: unknown): string => redact(trunc(text, 60));
export const subtaskTitle = (description: unknown): string => redact(`Subtask: ${trunc(description, 60)}`);

const FILE_IN_PATCH = /^\*\*\* (?:Add File|Update File|Delete File|Move to): (.+)$/gm;

/** The files that a patch is for. Tools take its text alone or as one of their fields. */
export const patchedFiles = (input: unknown): string[] =>
  [input, ...Object.values(recordOf(input))].flatMap((text) =>
    typeof text === 'string' ? [...text.matchAll(FILE_IN_PATCH)].map(([, path = '']) => path.trim()) : [],
  );

/** How a call names the files it is about. */
export const filesNamed = ([filePath, ...moreFiles]: readonly (string | undefined)[]) => ({
  filePath,
  moreFiles: moreFiles.length > 0 ? moreFiles.filter((path) => path !== undefined) : undefined,
});

export const PLAN_TITLE = 'Update the plan';
export const SEARCH_TITLE = 'Search the files';
export const ONLINE_TITLE = 'Look something up online';

export const COMMON_COMMANDS: readonly AgentCommand[] = [
  {
    id: 'new_session',
    label: 'New session (fresh context)',
    headless: true,
    description: 'Start a new agent session — drops the resume token.',
  },
  {
    id: 'continue_last',
    label: 'Continue last session',
    headless: true,
    description: 'Resume the most recent session.',
  },
  {
    id: 'switch_model',
    label: 'Switch model…',
    headless: true,
    description: 'Use a different model on the next turn.',
  },
];

/** An option with its value, or nothing at all. */
export const option = (flag: string, value: string | undefined): string[] => (value ? [flag, value] : []);
