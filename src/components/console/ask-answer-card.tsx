'use client';

import { CircleQuestionMark } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { toast } from 'sonner';
import { toAgentAsk } from '@/common/cards/ai-request';
import type { ConsoleAsk } from '@/common/daemon/console';
import { useEntered } from '@/src/components/common/use-entered';
import { InlineMarkdown } from '@/src/components/conversation/cards/card-kit';
import { questionFromAsk } from '@/src/components/conversation/questions/ask-questions.pure';
import { respondToRequest } from '@/src/components/conversation/questions/requests/request-routing';
import { AskCreateAppCard } from '@/src/components/conversation/thread/ask-create-app-card';
import { useCreateAskedApp } from '@/src/components/conversation/use-create-app';
import { Button, cn, ErrorNote, Form, Input, useBusy, useFailure } from '@/src/components/kit';

interface AskAnswerCardProps {
  projectId: string;
  /**
   * Its id addresses the answer and also names the draft, so each question keeps a text of its
   * own.
   */
  ask: ConsoleAsk;
  /** The caller reads the project again. */
  onAnswered: () => void;
  /** It came to the place of what was pressed. */
  takesFocus?: boolean;
  /**
   * Used, like takesFocus, only by the question answered in words; the card that creates an app
   * receives neither.
   */
  className?: string;
}

/** An agent's question, whole, with its answer given in the same place. */
export const AskAnswerCard = (props: AskAnswerCardProps) =>
  toAgentAsk(props.ask)?.kind === 'create_app' ? <AskedApp {...props} /> : <AskedInWords {...props} />;

/** A yes in words would leave the agent without the app: only the owner's press makes it. */
function AskedApp({ projectId, ask, onAnswered }: AskAnswerCardProps) {
  const onCreateApp = useCreateAskedApp(projectId);
  // Answers the app question in words, beside onCreateApp, which makes the app. It reports failure
  // by throwing, as this component has no error state of its own.
  const answer = async (response: string) => {
    const outcome = await respondToRequest(ask.id, response);
    if (!outcome.ok) throw new Error(outcome.message);
    // Reached only after a successful answer, since a failed one has thrown above.
    onAnswered();
  };
  // The assertion on toAgentAsk holds because AskAnswerCard comes here only after the same call
  // gave the kind 'create_app'.
  return (
    <div className="shrink-0 p-2">
      <AskCreateAppCard ask={toAgentAsk(ask)!} onCreateApp={onCreateApp} onAnswer={answer} />
    </div>
  );
}

function AskedInWords({ ask, onAnswered, takesFocus = false, className }: AskAnswerCardProps) {
  const card = useRef<HTMLElement>(null);
  // The floating window goes away with every look into another application.
  const [text, setText] = useEntered(`answer ${ask.id}`, '');
  const [error, setError] = useFailure('Your answer');
  // The choices decide the form of the answer: with at least one there are only buttons, and with
  // an empty list there is the text field.
  const { prompt, description, choices } = questionFromAsk(toAgentAsk(ask)!);
  useEffect(() => {
    // Takes the first match in document order, whichever of the two it is: a choice button where
    // there are choices, else the text field.
    if (takesFocus) card.current?.querySelector<HTMLElement>('input, button')?.focus();
  }, [takesFocus]);

  // Shared by the buttons and the text field. A choice sends its label, not its value, so the
  // agent gets the words that the owner read. While it runs, `sending` disables the buttons.
  const [sending, answer] = useBusy(async (response: string) => {
    const outcome = await respondToRequest(ask.id, response);
    // A question that is already gone is neither a success nor an error to show here: its message
    // goes into a toast, which outlives the card.
    const isGone = !outcome.ok && outcome.gone === true;
    // The card goes with the question.
    if (isGone) toast.info(outcome.message);
    // Null also clears the message of an earlier attempt, so a success or a vanished question
    // leaves no old error behind.
    setError(outcome.ok || isGone ? null : outcome.message);
    // The draft is emptied only on success. After a failure the typed words stay in the field for
    // another try.
    if (outcome.ok) setText('');
    // Runs after a refused answer too, unlike in AskedApp, so that the caller's list catches up
    // when the question has gone.
    onAnswered();
  });
  const submit = () => {
    // The same condition as on the Send button: blank text sends nothing, and " yes " goes out as
    // "yes".
    if (text.trim()) void answer(text.trim());
  };
  return (
    <section
      ref={card}
      aria-label="Agent is asking"
      className={cn('shrink-0 space-y-2 bg-(--bm-warning-dot)/8 px-4 py-3.5', className)}
    >
      <h3 className="flex items-center gap-1.5 font-medium text-warning text-xs">
        <CircleQuestionMark aria-hidden="true" className="size-3.5" />
        Agent is asking
      </h3>
      <p className="font-medium">{prompt}</p>
      {description ? (
        <p className="max-h-40 overflow-y-auto text-muted-foreground">
          <InlineMarkdown text={description} />
        </p>
      ) : null}
      {choices.length > 0 ? (
        <div className="flex flex-wrap gap-1.5">
          {choices.map(({ value, label }) => (
            <Button
              key={value}
              size="xs"
              variant="outline"
              disabled={sending}
              onClick={() => void answer(label)}
            >
              {label}
            </Button>
          ))}
        </div>
      ) : (
        <Form onSubmit={submit} className="flex gap-1.5">
          <Input
            aria-label="Your answer"
            placeholder="Your answer"
            value={text}
            onChange={({ target }) => setText(target.value)}
          />
          <Button size="sm" type="submit" disabled={sending || !text.trim()}>
            Send
          </Button>
        </Form>
      )}
      {error ? <ErrorNote compact reason={error} /> : null}
    </section>
  );
}
