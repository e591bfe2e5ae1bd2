/** The rules of a questionnaire: which question is shown, what counts as an answer, what each key does. */

export interface QuestionItem {
  name: string;
  required?: boolean;
  /** Values of its fixed choices. */
  choices?: readonly string[];
  multiple?: boolean;
  disabled?: boolean;
}

export interface QuestionnaireAnswer {
  choices: readonly string[];
  text: string;
  skipped?: boolean;
}
export type Answers = Readonly<Record<string, QuestionnaireAnswer>>;

export const NO_ANSWER: QuestionnaireAnswer = { choices: [], text: '' };

export const answerOf = (answers: Answers, name: string): QuestionnaireAnswer => answers[name] ?? NO_ANSWER;

export function answerStatus({
  choices,
  text,
  skipped,
}: QuestionnaireAnswer): 'unanswered' | 'skipped' | 'answered' {
  if (skipped) return 'skipped';
  return choices.length > 0 || text.trim() !== '' ? 'answered' : 'unanswered';
}

const isOpen = (answers: Answers, { name, required }: QuestionItem) => {
  const status = answerStatus(answerOf(answers, name));
  return status === 'unanswered' || (status === 'skipped' && required === true);
};

export interface Position {
  item: QuestionItem | undefined;
  previous: QuestionItem | undefined;
  next: QuestionItem | undefined;
  /** From 1. */
  current: number;
  total: number;
}

/** Where one stands among the questions that can be answered; a question that went away gives way to the first. */
export function positionOf(items: readonly QuestionItem[], name: string | undefined): Position {
  const enabled = items.filter(({ disabled }) => !disabled);
  const index = Math.max(
    0,
    enabled.findIndex((item) => item.name === name),
  );
  return {
    item: enabled[index],
    previous: enabled[index - 1],
    next: enabled[index + 1],
    current: index + 1,
    total: enabled.length,
  };
}

/** The first question that still keeps the form from being sent. */
export const firstOpen = (items: readonly QuestionItem[], answers: Answers): QuestionItem | undefined =>
  items.find((item) => !item.disabled && isOpen(answers, item));

export const isAnswered = (item: QuestionItem, answers: Answers) => !isOpen(answers, item);

export function pickChoice(
  answer: QuestionnaireAnswer,
  value: string,
  multiple = false,
): QuestionnaireAnswer {
  if (!multiple) return { ...answer, choices: [value], skipped: false };
  const without = answer.choices.filter((chosen) => chosen !== value);
  const choices = without.length < answer.choices.length ? without : [...answer.choices, value];
  return { ...answer, choices, skipped: false };
}

export interface KeyPress {
  key: string;
  metaKey: boolean;
  ctrlKey: boolean;
  altKey: boolean;
  shiftKey: boolean;
  /** The key is held down. */
  repeat: boolean;
  /** An input method is still putting a character together. */
  composing: boolean;
  /** The focus is in a text field, where letters write and arrows move the caret. */
  inText: boolean;
  /** That text has a single line, so that up and down lead out of it. */
  oneLine: boolean;
  /** An answer has the focus: a choice or the text field. */
  onAnswer: boolean;
}

export type KeyMove =
  'forward' | 'previous' | 'next' | 'answer-before' | 'answer-after' | { shortcut: string } | null;

export function moveForKey(press: KeyPress, shortcuts?: string): KeyMove {
  const { key, metaKey, ctrlKey, altKey, shiftKey, repeat, composing, inText, oneLine, onAnswer } = press;
  if (composing) return null;
  if (key === 'Enter' && (metaKey || ctrlKey)) return altKey || shiftKey || repeat ? null : 'forward';
  if (metaKey || ctrlKey || altKey) return null;
  if (key === 'Enter') return onAnswer && !shiftKey && !repeat ? 'forward' : null;
  if (key === 'ArrowUp' && (!inText || oneLine)) return 'answer-before';
  if (key === 'ArrowDown' && (!inText || oneLine)) return 'answer-after';
  if (inText || repeat) return null;
  if (key === 'ArrowLeft') return 'previous';
  if (key === 'ArrowRight') return 'next';
  return shortcuts?.includes(key.toUpperCase()) && key.length === 1 ? { shortcut: key.toUpperCase() } : null;
}

export const LETTERS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ';
