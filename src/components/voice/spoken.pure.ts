/*
 * Puts the state of tasks, their files and the questions of agents into sentences for a voice, and
 * turns spoken replies into the answer objects that requests expect. Questions and replies share
 * one reading of the options, so a reply is matched against the very labels that were read out.
 * What a reply means is settled by verdictOf and chosenOf; the functions here only shape the
 * result by the type of request.
 */
import { isRecord } from '@/common/daemon/json.pure';
import { wordsOfPrompt } from '@/common/mentions/context-block.pure';
import type { AiRequest } from '@/common/records/ai-request';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { chosenOf, verdictOf } from './spoken-answer.pure';

/** Tasks, what came of them and questions of agents, in sentences that are heard and not read; and answers given by voice. */

export interface SpokenTask {
  task: string;
  status: string;
}

export interface SpokenStep {
  name: string;
  type: string;
  category?: string | null;
  status: string;
}

/**
 * Looked up by a step's type, then by its category; a step found under neither is called by its
 * own name.
 */
const ACTIVITY: Readonly<Record<string, string>> = {
  browser: 'working in the browser',
  research: 'looking things up',
  search: 'searching',
  coding: 'writing code',
  code: 'writing code',
  terminal: 'running a command',
  file: 'working on files',
  computer: 'working on the computer',
  desktop: 'working on the computer',
  'ai-message': 'writing an answer',
};

/**
 * A text of exactly `length` characters stays whole; only a longer one gets the dots.
 */
const cut = (text: string, length: number) =>
  text.length > length ? `${beginningOf(text, length)}...` : text;

export function describeTaskStatus({ task, status }: SpokenTask, steps: readonly SpokenStep[]): string {
  const done = steps.filter((step) => step.status === 'completed').length;
  // These end without a full stop, because the sentence adds it. With 2 of 5 steps done it says
  // "is in progress. 2 of 5 steps completed."
  const phrases: Readonly<Record<string, string>> = {
    pending: 'is waiting to start',
    in_progress: `is in progress. ${done} of ${steps.length} steps completed`,
    waiting_human: 'is waiting for your input',
    completed: `is complete. ${steps.length} steps were executed`,
    failed: 'has failed',
    cancelled: 'was cancelled',
  };
  const name = cut(wordsOfPrompt(task) || task, 80) || 'the task';
  const sentence = `Task "${name}" ${phrases[status] ?? `has status: ${status}`}.`;
  const last = steps.at(-1);
  // The last step is taken for the current one, so the steps have to come in order. Once it is
  // completed, nothing is said of what is going on.
  if (status !== 'in_progress' || !last || last.status === 'completed') return sentence;
  const doing = ACTIVITY[last.type] || ACTIVITY[last.category ?? ''] || last.name || 'working';
  return `${sentence} Currently ${doing}.`;
}

export function describeArtifacts(artifacts: readonly { name?: string; type?: string }[]): string {
  const labels = artifacts.map(({ name, type }) => name || type || 'a file');
  if (labels.length === 0) return 'No files or deliverables have been produced yet.';
  if (labels.length === 1) return `The task produced one file: ${labels[0]}.`;
  const named = labels.slice(0, 3).join(', ');
  if (labels.length <= 3) return `The task produced ${labels.length} files: ${named}.`;
  // Five files are told as the first three "and 2 more".
  return `The task produced ${labels.length} files including ${named}, and ${labels.length - 3} more.`;
}

type Asked = Pick<AiRequest, 'type' | 'title' | 'message' | 'options'>;

/** Agents here name an option by its value, those of the cloud by an id. */
function choicesOf({ options }: Pick<Asked, 'options'>): { id: string; label: string }[] {
  // The options are either the list itself or a record that holds it under `choices`; anything
  // else means no options.
  const list = isRecord(options) ? options.choices : options;
  if (!Array.isArray(list)) return [];
  return list.flatMap((option: unknown) => {
    if (typeof option === 'string') return { id: option, label: option };
    if (!isRecord(option)) return [];
    // The first of these that is there becomes the id, as a string, so a value of 3 is answered as
    // "3". An option with none of them is left out, and one without a label is read out by its id.
    const id = option.id ?? option.value ?? option.label;
    return id === undefined ? [] : { id: String(id), label: String(option.label ?? id) };
  });
}

const NEED: Readonly<Record<string, string>> = {
  approval: 'approval',
  confirmation: 'approval',
  input: 'input',
  choice: 'decision',
  decision: 'decision',
};

export function describeAiRequest(request: Asked): string {
  const choices = choicesOf(request);
  // Parts that are false or empty drop out at the end. A title gets a full stop if it has no
  // closing mark, a message equal to the title isn't said twice, and more than five options aren't
  // read out at all.
  return [
    `The agent needs your ${NEED[request.type] ?? 'attention'}.`,
    request.title && (/[.?!]$/.test(request.title) ? request.title : `${request.title}.`),
    request.message !== request.title && request.message && cut(request.message, 200),
    choices.length <= 5 && choices.map(({ label }, index) => `Option ${index + 1}: ${label}`).join('. '),
  ]
    .filter(Boolean)
    .join(' ');
}

/** An answer in words as the kind of answer that was asked for. */
export function spokenResponse(request: Asked, words: string, action?: string): Record<string, unknown> {
  const text = words.trim();
  // True for a certain yes only. A no and an unclear answer are the same here, so neither approves
  // anything.
  const yes = verdictOf(text) === 'yes';
  switch (request.type) {
    case 'approval':
      // The words go along, so an unclear reply can be told from a plain no.
      return { approved: yes, message: text };
    case 'confirmation':
      return { confirmed: yes };
    case 'input':
      return { value: text };
    case 'information':
      return { acknowledged: true };
    case 'choice':
      // The id of the option that was named, or the spoken words themselves if none was; the list
      // has one entry either way.
      return { selected: [chosenOf(text, choicesOf(request))] };
    case 'decision':
      return { action: action || 'choose', value: text, selected: [chosenOf(text, choicesOf(request))] };
    default:
      // For other types the caller's action comes first; without one, a certain yes approves and
      // all else is "manual".
      return { action: action || (yes ? 'approve' : 'manual'), value: text };
  }
}
