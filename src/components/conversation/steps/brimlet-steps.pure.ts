import { type VerifyView, verifyViewOf } from '@/common/apps/verify-result';
import { firstText, isRecord } from '@/common/daemon/json.pure';
import type { ConversationStep } from '@/common/records/conversation';
import { commandWords, ENV_ASSIGNMENT } from '@/common/steps/shell-words.pure';
import { titleCase } from '@/common/text/title-case.pure';

/** Steps in which an agent called Brimlet itself: what it did there, for people to read. */

export interface StepReceipt {
  /** What it was about, in the agent's words. */
  subject: string | null;
  /** Null while nobody knows. */
  ok: boolean | null;
  error: string | null;
  verify: VerifyView | null;
  /** Something was written, and its answer says no more than that. */
  receipt: boolean;
}

const WRITES = new Set(
  (
    'create add update edit remove rm delete move done set put record forget send-back promote rollback close ' +
    'enable connect approve decline login logout'
  ).split(' '),
);

export function readBrimletStep(
  command: string | null | undefined,
  output?: string | null,
): StepReceipt | null {
  const args = argumentsOf(command ?? '');
  if (!args) return null;
  const answer = answerIn(output);
  const [name = ''] = args;
  const verify = answer && name.toLowerCase() === 'verify' ? verifyViewOf(answer.data) : null;
  const ok = answer && answer.ok === true && verify?.ok !== false;
  const options = args.findIndex((arg) => arg.startsWith('-'));
  const told = args.slice(0, options < 0 ? undefined : options).find((arg) => /\s/.test(arg));
  const reason = isRecord(answer?.error) ? answer.error.message : answer?.error;
  return {
    subject: told?.trim() || null,
    ok,
    error: ok === false ? (firstText(reason) ?? null) : null,
    verify,
    receipt: ok === true && args.slice(0, 3).some((arg) => WRITES.has(arg.toLowerCase())),
  };
}

/** What of Brimlet a command is about: "Task" for `brimlet task done`. */
export function brimletAreaOf(command: string | null | undefined): string | null {
  const area = argumentsOf(command ?? '')?.[0];
  return area && /^[a-z]/.test(area) ? titleCase(area) : null;
}

/** What follows the program's name, also inside a script that was handed to a shell. */
function argumentsOf(command: string): string[] | null {
  const words = commandWords(command);
  const at = words.findIndex((word) => word.split(/[\\/]/).at(-1) === 'brimlet');
  if (at >= 0) return at + 1 < words.length ? words.slice(at + 1) : null;
  for (const word of words) {
    const found = word !== command && /(?:^|[\s/\\])brimlet\s/.test(word) && argumentsOf(word);
    if (found) return found;
  }
  return null;
}

function answerIn(output: string | null | undefined): Record<string, unknown> | null {
  const text = output?.slice(output.indexOf('{'), output.lastIndexOf('}') + 1);
  if (!text?.startsWith('{')) return null;
  try {
    const answer: unknown = JSON.parse(text);
    return isRecord(answer) && 'ok' in answer ? answer : null;
  } catch {
    return null;
  }
}

export interface BusinessAction {
  verb: 'create' | 'update' | 'delete' | 'action';
  resource: string;
  /** What was done, where it is none of the three. */
  actionVerb?: string;
}

const VERBS: readonly string[] = ['create', 'update', 'delete', 'action'];

/** A change to the business's own records that went through. */
export function stepBusinessAction({
  status,
  input,
}: Pick<ConversationStep, 'status' | 'input'>): BusinessAction | null {
  if (status !== 'completed') return null;
  const words = commandWords(firstText(input?.command) ?? '');
  const start = words.findIndex((word) => !ENV_ASSIGNMENT.test(word));
  const [program = '', group = '', verb = '', resource = '', , actionVerb] = words.slice(Math.max(0, start));
  if (program.toLowerCase() !== 'brimlet' || group.toLowerCase() !== 'business') return null;
  if (!VERBS.includes(verb.toLowerCase()) || !resource || resource.startsWith('-')) return null;
  // It only asked how that is done.
  if (words.includes('--help') || words.includes('-h')) return null;
  const action = { verb: verb.toLowerCase() as BusinessAction['verb'], resource: resource.toLowerCase() };
  return action.verb === 'action' && actionVerb ? { ...action, actionVerb } : action;
}

/** Where the name of the records says less than people do. */
const NOUNS: ReadonlyMap<string, string> = new Map([
  ['business-config', 'business profile'],
  ['media', 'media file'],
  ['navigations', 'menu'],
  ['seo-configs', 'search entry'],
]);
const DONE = { create: 'Created', update: 'Updated', delete: 'Deleted', action: 'Updated' };

/** "Created an order", "Publish: blog post". */
export function businessActionSentence({ verb, resource, actionVerb }: BusinessAction): string {
  const leaf = resource.split('/').at(-1) || resource;
  const noun = NOUNS.get(leaf) ?? leaf.replaceAll('-', ' ').replace(/s$/, '');
  if (actionVerb) return `${actionVerb.charAt(0).toUpperCase()}${actionVerb.slice(1)}: ${noun}`;
  return `${DONE[verb]} ${/^[aeio]/.test(noun) ? 'an' : 'a'} ${noun}`;
}

const DECISIONS = ['memory', 'decision', 'agent_created_decision'];
const DOCUMENTS = ['docs', 'document', 'agent_created_document'];

/** The record that a step left in the project's memory. */
export function entityOf({ ref_type, ref_id }: Pick<ConversationStep, 'ref_type' | 'ref_id'>) {
  if (!ref_type || !ref_id) return null;
  if (DECISIONS.includes(ref_type)) return { type: 'memory', id: ref_id, label: 'Open in Decisions' };
  return DOCUMENTS.includes(ref_type) ? { type: 'docs', id: ref_id, label: 'Open in Docs' } : null;
}
