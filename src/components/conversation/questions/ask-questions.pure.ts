import { type AgentAsk, askWords, isActionableAsk } from '@/common/cards/agent-blocks.pure';
import { YES_OR_NO } from '@/common/cards/ai-request';
import { visibleText } from '@/common/text/visible-text.pure';
import { type Answers, answerOf, answerStatus, type QuestionnaireAnswer } from './questionnaire-state.pure';

/** An agent's question as the form puts it to the owner. */
export interface AskQuestion {
  name: string;
  prompt: string;
  description?: string;
  /** The command, path or address that it is about, as it is written: a title can call it anything. */
  subject?: string;
  note?: string;
  choices: readonly { value: string; label: string }[];
  multiple: boolean;
  freeformLabel: string;
  placeholder: string;
  required: boolean;
  /** Its text is a secret: masked on screen, and never part of a message. */
  secret: boolean;
}

export function questionFromAsk(ask: AgentAsk): AskQuestion {
  const note = isActionableAsk(ask.kind)
    ? 'This one needs something done on your computer. Answer in words here, or open the app tab to do it.'
    : undefined;
  const { title, text } = askWords(ask);
  const question = {
    name: ask.id,
    prompt: ask.title ? title : ask.why || title,
    description: ask.title ? text : undefined,
    subject: subjectOf(ask),
    note,
    choices: [],
    multiple: false,
    required: true,
    secret: false,
  };
  switch (ask.kind) {
    case 'confirm':
      return {
        ...question,
        choices: YES_OR_NO,
        freeformLabel: 'Answer in your own words',
        placeholder: "Or say what you'd rather do…",
      };
    case 'secret':
      return {
        ...question,
        freeformLabel: ask.key || 'Value',
        placeholder: ask.key ? `Paste ${ask.key}…` : 'Paste the value…',
        secret: true,
      };
    case 'choice':
      if (!ask.choices?.length) break;
      return {
        ...question,
        choices: ask.choices,
        multiple: ask.multiple,
        freeformLabel: 'Another answer',
        placeholder: 'Or type your own…',
      };
  }
  return {
    ...question,
    freeformLabel: 'Your answer',
    placeholder: 'Type your answer…',
    required: note === undefined,
  };
}

/**
 * Whether a message answers it, with its words or with what is attached. A yes or no is decided by its buttons: a remark
 * beside it would count as a no.
 */
export const takesWords = ({ kind }: AgentAsk): boolean =>
  ['question', 'choice', 'pick_file', 'pick_folder'].includes(kind);

function subjectOf({ command, cwd, path, url }: AgentAsk): string | undefined {
  const parts = [command, command && cwd && `In folder: ${cwd}`, path, url].filter(Boolean);
  return parts.length > 0 ? visibleText(parts.join('\n')) : undefined;
}

const SECRET_LABEL = /(?:^|_)(?:KEY|SECRET|TOKEN|PASSWORD|PASS|DSN)(?:_|$)/i;
export const hidesText = ({ secret, freeformLabel }: AskQuestion) =>
  secret || SECRET_LABEL.test(freeformLabel);

/** One question's answer in words; empty when there is none. */
export function answerText({ choices }: AskQuestion, answer: QuestionnaireAnswer): string {
  if (answerStatus(answer) !== 'answered') return '';
  const picked = answer.choices.map(
    (value) => choices.find((choice) => choice.value === value)?.label ?? value,
  );
  return [picked.join(', '), answer.text.trim()].filter(Boolean).join(' — ');
}

/** Where an app reads a value that its owner gave: in its folder here, and in what is published of it. */
export type SecretPlace = 'here' | 'online';
export const SECRET_PLACES: readonly SecretPlace[] = ['here', 'online'];
const PLACE_WORDS: Record<SecretPlace, string> = {
  here: 'on this computer',
  online: 'for the published app',
};

/** What the conversation hears of a secret. */
export function secretGiven(name: string, places: readonly SecretPlace[] = []): string {
  const where = places.map((place) => ` ${PLACE_WORDS[place]}`).join(' and');
  return `${name} is set${where}. Its value stays out of this conversation.`;
}

/** It may also be set elsewhere already. */
export const secretDeclined = (name: string) => `I’m not entering ${name} here.`;

/** Why a value is asked for again, with what became of it in each place. */
export function secretFailure(name: string, outcomes: readonly { place: SecretPlace; error?: string }[]) {
  const kept = outcomes.filter(({ error }) => error === undefined).map(({ place }) => PLACE_WORDS[place]);
  const failed = outcomes.flatMap(({ place, error }) =>
    error === undefined ? [] : `${name} couldn’t be saved ${PLACE_WORDS[place]}. ${error}`,
  );
  if (failed.length === 0) return undefined;
  return [...kept.map((where) => `${name} is set ${where}.`), ...failed].join(' ');
}

/** An answer as the conversation hears it: of a secret, whether it was given. */
export function answerInTalk(
  question: AskQuestion,
  answers: Answers,
  places?: readonly SecretPlace[],
): string {
  const answer = answerOf(answers, question.name);
  const text = answerText(question, answer);
  if (!question.secret) return text;
  if (answerStatus(answer) === 'skipped') return secretDeclined(question.freeformLabel);
  return text && secretGiven(question.freeformLabel, places);
}

/** All answers as one message; a single question's answer speaks for itself. */
export function answersAsMessage(
  questions: readonly AskQuestion[],
  answers: Answers,
  places?: readonly SecretPlace[],
): string {
  const texts = questions.map((question) => answerInTalk(question, answers, places));
  if (texts.every((text) => text === '')) return '';
  if (questions.length === 1) return texts[0] ?? '';
  return questions.map((question, index) => `${headOf(question)}${texts[index] || '(skipped)'}`).join('\n\n');
}

const headOf = ({ prompt }: AskQuestion) => `**${prompt}**\n`;

/** The answers to several questions, read back out of the message that they became; null when it is another one. */
export function answersInMessage(message: string, asks: readonly AgentAsk[]): string[] | null {
  const heads = asks.map((ask) => headOf(questionFromAsk(ask)));
  let from = 0;
  const places = heads.map((head) => {
    const place = message.indexOf(head, from);
    from = place + head.length;
    return place;
  });
  if (asks.length < 2 || places[0] !== 0 || places.includes(-1)) return null;
  return heads.map((head, index) => message.slice(places[index]! + head.length, places[index + 1]).trim());
}
