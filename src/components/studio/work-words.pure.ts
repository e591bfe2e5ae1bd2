import { fileNameOf } from '@/common/files/path-text.pure';
import type { ConversationStep } from '@/common/records/conversation';
import { stepConnection } from '@/src/components/connections/step-connection.pure';
import { stepFilePath } from '@/src/components/conversation/steps/step-files.pure';
import { isCheck } from '@/src/components/conversation/steps/step-outcome.pure';
import { displayStepTitle } from '@/src/components/conversation/steps/step-reading.pure';
import { stepSubagent } from '@/src/components/conversation/steps/subagents.pure';
import { type Wording, type WorkTone, wasStopped } from '@/src/components/conversation/steps/work-log.pure';

/** What some steps did for the app, as its owner would put it: "Made 3 changes, checked it works". */
export const wordWork: Wording = (steps) => {
  const done = steps.filter((step) => !(isCheck(step) && step.status === 'skipped'));
  const text = achieved(done);
  // A mistyped command that an agent put right is no news for the owner; what failed for good says so in its own place.
  const label = `${text.charAt(0).toUpperCase()}${text.slice(1)}${wasStopped(steps) ? ' · stopped' : ''}`;
  return { label, tone: toneOf(done) };
};

/** What its owner cares for most. */
function toneOf(all: readonly ConversationStep[]): WorkTone {
  const steps = all.filter((step) => step.ref_type !== 'change_summary' && !stepSubagent(step));
  const has = (...types: string[]) => steps.some(({ type, ref_type }) => types.includes(ref_type ?? type));
  if (has('deployment')) return 'deploy';
  if (steps.some(isCheck)) return 'check';
  if (has('file_edit')) return 'change';
  if (steps.some(stepConnection)) return 'connect';
  return has('todo') ? 'plan' : 'work';
}

function achieved(all: readonly ConversationStep[]): string {
  const helpers = new Set<string>();
  const apps = new Set<string>();
  /** How the last check of each kind ended: an earlier one may have found what was put right since. */
  const checks = new Map<string, string>();
  const others: ConversationStep[] = [];
  // The summary of a change is no work of its own.
  for (const step of all.filter(({ ref_type }) => ref_type !== 'change_summary')) {
    const helper = stepSubagent(step);
    const app = stepConnection(step);
    if (helper) helpers.add(helper.role ?? helper.name);
    else if (app) apps.add(app.name);
    else if (isCheck(step)) checks.set(step.ref_type!, step.status);
    else others.push(step);
  }
  const succeeded = (type: string) =>
    others.filter((step) => step.type === type && !['failed', 'cancelled'].includes(step.status)).length;
  const changes = succeeded('file_edit');
  const isPlain = others.every(({ type }) => type !== 'deployment' && type !== 'todo');
  if (isPlain && others.length <= 2 && helpers.size + apps.size + checks.size === 0) {
    const phrases = new Set(others.flatMap((step) => phraseOf(step) ?? []));
    return [...phrases].map(inSentence).join(' and ') || NOTHING_TO_NAME;
  }

  const names = [...apps];
  const used = names.length > 2 ? `${names[0]}, ${names[1]} +${names.length - 2}` : names.join(' & ');
  const parts = [
    used && `used ${used}`,
    changes > 0 && (changes === 1 ? 'made a change' : `made ${changes} changes`),
    succeeded('todo') > 0 && changes + apps.size === 0 && 'planned the work',
    checks.size > 0 && [...checks.values()].every((status) => status === 'completed') && 'checked it works',
    succeeded('deployment') > 0 && 'published it',
    helpers.size > 0 && `asked ${[...helpers].join(' & ')} to help`,
  ];
  return parts.filter(Boolean).join(', ') || NOTHING_TO_NAME;
}

const NOTHING_TO_NAME = 'worked on your app';

/** In the middle of a sentence only names and abbreviations keep their capital. */
const inSentence = (phrase: string, index: number) =>
  index > 0 && /^[A-Z][a-z]+\s/.test(phrase) ? phrase.charAt(0).toLowerCase() + phrase.slice(1) : phrase;

function phraseOf(step: ConversationStep): string | undefined {
  // Its title is the question, in words of the agent's own.
  if (step.ref_type === 'local_ask') return 'Ask you something';
  if (step.title?.trim()) return displayStepTitle(step);
  const path = step.type === 'file_edit' && stepFilePath(step.input);
  if (path) return `Update ${fileNameOf(path)}`;
  return { command: 'Run a command', tool_call: 'Use a tool' }[step.type];
}
