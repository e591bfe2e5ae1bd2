'use client';

import { MessageCircleQuestion } from 'lucide-react';
import { useId, useState } from 'react';
import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import { isLocalAskId } from '@/common/cards/ai-request';
import { messageOf } from '@/common/text/error-message.pure';
import { forgetDrafts } from '@/src/components/common/drafts';
import { useEntered } from '@/src/components/common/use-entered';
import { ErrorNote, useBusy, useFailure } from '@/src/components/kit';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import {
  answerInTalk,
  answersAsMessage,
  answerText,
  hidesText,
  questionFromAsk,
  SECRET_PLACES,
  type SecretPlace,
} from './ask-questions.pure';
import {
  QuestionnaireChoice,
  QuestionnaireError,
  QuestionnaireForm,
  QuestionnaireInput,
  QuestionnaireNext,
  QuestionnairePrevious,
  QuestionnaireProgress,
  QuestionnaireQuestion,
  QuestionnaireSkip,
  QuestionnaireSubmit,
} from './questionnaire';
import { type Answers, answerOf, NO_ANSWER } from './questionnaire-state.pure';
import { SecretPlaces } from './secret-places';

export interface AskText {
  askId: string;
  text: string;
}

const NO_ANSWERS: Answers = {};

/** An agent's questions as one form. Where the answers go is the caller's business. */
export function AgentAsksForm({
  place,
  asks,
  disabled = false,
  onAnswer,
  onAnswerEach,
  onSecret,
}: {
  /**
   * Names where it is asked. What was entered is still there when the form comes back into view, when another agent asks
   * beside it, and but for secrets when the application starts again.
   */
  place?: string;
  asks: readonly AgentAsk[];
  disabled?: boolean;
  /** One text for all questions; `answers` says which part of it answers what. */
  onAnswer?: (text: string, answers: AskText[]) => unknown;
  /** An answer for each question that has one, instead of one text. */
  onAnswerEach?: (answers: AskText[]) => unknown;
  /** Takes a secret to where it is kept, ahead of the other answers: these only say that it was given. */
  onSecret: (ask: AgentAsk, value: string, places: readonly SecretPlace[]) => Promise<unknown>;
}) {
  const own = useId();
  const questions = asks.map(questionFromAsk);
  const entries = `answers ${place ?? own}`;
  const [answers, setEntered] = useEntered(
    entries,
    NO_ANSWERS,
    place !== undefined && !questions.some(hidesText),
  );
  /** Of a question that is gone nothing stays, least of all a secret beside what is written down. */
  const setAnswers = (change: (known: Answers) => Answers) =>
    setEntered((known) =>
      Object.fromEntries(
        Object.entries(change(known)).filter(([id]) => questions.some(({ name }) => name === id)),
      ),
    );
  useUnsaved(
    'keys',
    questions.some((question) => hidesText(question) && answerOf(answers, question.name).text !== ''),
  );
  /** The questions that are dealt with: others may come in their place. */
  const [sentFor, setSentFor] = useState<string | null>(null);
  const asked = asks.map(({ id }) => id).join(' ');
  const [error, setError] = useFailure('Your answer');
  const [places, setPlaces] = useState(SECRET_PLACES);
  /** Of the others, a command waits for the value itself. */
  const isKept = ({ secret, name }: (typeof questions)[number]) => secret && !isLocalAskId(name);

  const [sending, send] = useBusy(async (answers: Answers) => {
    const secrets = questions.flatMap((question) => {
      const value = question.secret && answerText(question, answerOf(answers, question.name));
      return value ? [{ question, value }] : [];
    });
    const heard = questions.flatMap((question) => {
      const text = answerInTalk(question, answers, places);
      return text ? [{ askId: question.name, text }] : [];
    });
    if (heard.length === 0) return;
    if (places.length === 0 && secrets.some(({ question }) => isKept(question))) {
      return setError('Choose where the app gets the value.');
    }
    setSentFor(asked);
    setError(null);
    try {
      for (const { question, value } of secrets) {
        const ask = asks.find(({ id }) => id === question.name);
        if (ask) await onSecret(ask, value, places);
      }
      const open = heard.filter(({ askId }) => !secrets.some(({ question }) => question.name === askId));
      if (!onAnswerEach) await onAnswer?.(answersAsMessage(questions, answers, places), heard);
      else if (open.length > 0) await onAnswerEach(open);
      forgetDrafts(entries);
      const hidden = questions.filter(hidesText).map(({ name }) => [name, NO_ANSWER]);
      if (hidden.length > 0) setAnswers((known) => ({ ...known, ...Object.fromEntries(hidden) }));
    } catch (failure) {
      setError(messageOf(failure) || 'That couldn’t be sent. Try again.');
      setSentFor(null);
    }
  });
  const sent = sending || sentFor === asked;

  if (questions.length === 0) return null;
  return (
    <QuestionnaireForm
      items={questions.map((question) => ({
        name: question.name,
        // Leaving out the only question would send nothing, unless it is a secret: that is declined.
        required: !isKept(question) && (question.required || questions.length === 1),
        multiple: question.multiple,
        choices: question.choices.map(({ value }) => value),
      }))}
      shortcuts="letters"
      disabled={disabled || sent}
      answers={answers}
      onAnswersChange={setAnswers}
      onSubmit={send}
      aria-label={
        questions.length === 1 ? 'Your agent has a question' : `${questions.length} questions for you`
      }
      className="w-full max-w-[40rem] rounded-lg border border-(--bm-warning-dot)/45 bg-surface p-4 shadow-sm"
    >
      <header className="mb-3 flex items-center gap-2 text-muted-foreground text-xs">
        <MessageCircleQuestion aria-hidden="true" className="size-4 text-warning" />
        <span className="flex-1 font-medium">
          {questions.length === 1 ? 'Your agent has a question' : `${questions.length} questions for you`}
        </span>
        <QuestionnaireProgress className="text-faint" />
      </header>
      {questions.map((question) => (
        <QuestionnaireQuestion key={question.name} name={question.name} className="space-y-2.5">
          <legend className="font-medium text-base">{question.prompt}</legend>
          {question.description ? (
            <p className="whitespace-pre-line text-muted-foreground text-sm">{question.description}</p>
          ) : null}
          {question.subject ? (
            <pre className="max-h-64 overflow-y-auto whitespace-pre-wrap rounded-md border bg-sunken px-3 py-2 text-xs [overflow-wrap:anywhere]">
              {question.subject}
            </pre>
          ) : null}
          {question.note ? <p className="text-muted-foreground text-sm">{question.note}</p> : null}
          {question.choices.length > 0 ? (
            <div className="grid gap-1.5">
              {question.choices.map(({ value, label }) => (
                <QuestionnaireChoice key={value} value={value}>
                  {label}
                </QuestionnaireChoice>
              ))}
            </div>
          ) : null}
          <QuestionnaireInput
            label={question.freeformLabel}
            placeholder={question.placeholder}
            masked={hidesText(question)}
          />
          {isKept(question) ? <SecretPlaces value={places} onChange={setPlaces} /> : null}
          <QuestionnaireError />
        </QuestionnaireQuestion>
      ))}
      {error ? <ErrorNote reason={error} className="mt-3" /> : null}
      <footer className="mt-3 flex items-center gap-1.5">
        <QuestionnairePrevious />
        {disabled && !sent ? (
          <p className="text-faint text-xs">Waiting for the agent to finish this turn.</p>
        ) : null}
        <span className="flex-1" />
        <QuestionnaireSkip />
        <QuestionnaireNext />
        <QuestionnaireSubmit>{sent ? 'Sent' : 'Send answer'}</QuestionnaireSubmit>
      </footer>
    </QuestionnaireForm>
  );
}
