'use client';

import { Clock, MessageCircleQuestion, MonitorSmartphone, Play, RotateCcw, X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { toast } from 'sonner';
import { agentProductName } from '@/common/agents/agent-catalogue';
import { type AgentAsk, askTitle } from '@/common/cards/agent-blocks.pure';
import { parseSystemContext } from '@/common/mentions/context-block.pure';
import { splitMentions, unsentText } from '@/common/mentions/mention-tokens.pure';
import { wordsOfMessage } from '@/common/mentions/selection-context.pure';
import type { ConversationStep } from '@/common/records/conversation';
import type { MessageMention } from '@/common/records/mention';
import type { ProjectTask } from '@/common/records/project-task';
import { isSettledStep } from '@/common/steps/conversation-records';
import { plural } from '@/common/text/title-case.pure';
import { Button, ErrorNote, IconButton, useBusy, useIsHere, useTry } from '@/src/components/kit';
import type { WorkElsewhere } from '@/src/quarn-client/turns';
import { type DispatchOutcome, describeHeld, resumableHold } from './dispatch-outcome.pure';
import { contextItem } from './mention/mention-filter.pure';
import { HELD_BACK, isPosted, sendMessageAgain, takeBackMessage, type WaitingMessage } from './message-queue';
import { usePromptInput } from './prompt-input';
import type { ComposedMessage } from './send-target.pure';

/** Above the text field: what waits for the owner, and what waits to be sent. */

const OPEN_ANSWER = '[role="log"] fieldset:enabled:not([hidden]) [data-answer]';
/**
 * Bounds the search in `goToAnswer`: after 2 seconds without an answer field it gives up, and the
 * focus stays where it was.
 */
const WAY_MS = 2_000;

/** Shows an open question and has the keyboard answer it at once. A long talk draws it only as it comes into view. */
export async function goToAnswer(show: () => void): Promise<void> {
  // Read before `show` runs, because every later check compares with it. The wait lasts only as
  // long as this element keeps the focus, so `show` shouldn't move the focus or take the element
  // off the page.
  const pressed = document.activeElement;
  const until = performance.now() + WAY_MS;
  show();
  // Whoever went elsewhere on the way stays there.
  while (document.activeElement === pressed && performance.now() < until) {
    // Nothing happens while no field matches. Once one does, focusing it changes
    // `document.activeElement`, and that is what ends the loop. `preventScroll` leaves the
    // scrolling to `show`.
    document.querySelector<HTMLElement>(OPEN_ANSWER)?.focus({ preventScroll: true });
    // Gives the page a frame to draw in. Without this pause the loop would block React and timers,
    // and the awaited field could never appear.
    await new Promise(requestAnimationFrame);
  }
}

export function NeedsYou({
  questions,
  byEnter = false,
  onOpen,
}: {
  questions: readonly AgentAsk[];
  /** What is written below answers it, unless it was begun before. */
  byEnter?: boolean;
  /**
   * May return before the question is drawn: `goToAnswer` calls it once and then looks again in
   * each frame.
   */
  onOpen: () => void;
}) {
  // Only the first question is named, by its title, else its reason, else `askTitle`. The rest
  // show as a number: three questions give “Needs you · 3”, a single one just “Needs you”. An
  // empty list draws nothing.
  const [first] = questions;
  if (!first) return null;
  const count = questions.length;
  return (
    <button
      type="button"
      onClick={() => void goToAnswer(onOpen)}
      className="bm-focus flex w-full items-center gap-2 rounded-md px-2 py-1 text-left text-xs hover:bg-accent"
    >
      <MessageCircleQuestion aria-hidden="true" className="size-3.5 shrink-0 text-warning" />
      <span className="shrink-0 font-medium text-warning">
        {count > 1 ? `Needs you · ${count}` : 'Needs you'}
      </span>
      <span className="min-w-0 flex-1 basis-56 truncate text-muted-foreground">
        {first.title || first.why || askTitle(first)}
      </span>
      {byEnter ? <AnsweredByEnter /> : null}
    </button>
  );
}

/**
 * A component of its own because a hook can't be called on a condition: `NeedsYou` thus reads the
 * prompt only where `byEnter` is set, and can stand without it elsewhere.
 */
function AnsweredByEnter() {
  const { isAnswer } = usePromptInput();
  return isAnswer ? <span className="shrink-0 text-faint">Enter answers it</span> : null;
}

const ELSEWHERE = {
  working: 'An agent is at work here, on another computer.',
  asking: 'An agent waits for an answer. Give it on the computer where it was asked.',
  stopping: 'Stopping on the other computer…',
};

/** Work that this computer can't show a field for: what its agent asks is answered where it was asked. */
export function AtWorkElsewhere({
  how,
  steps,
}: {
  how: WorkElsewhere;
  steps: readonly Pick<ConversationStep, 'ref_type' | 'status'>[];
}) {
  if (!how) return null;
  // One open `local_ask` among the steps is enough, but it only changes the words for `working`.
  // With `stopping`, the note goes on saying that the work is being stopped, whatever is still
  // asked.
  const asks = steps.some((step) => step.ref_type === 'local_ask' && !isSettledStep(step));
  return (
    <p role="status" className="flex items-center gap-2 px-2 py-1 text-muted-foreground text-xs">
      <MonitorSmartphone aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
      {ELSEWHERE[how === 'working' && asks ? 'asking' : how]}
    </p>
  );
}

/** What an agent waits to hear. */
export interface OpenQuestion {
  id: string;
  text: string;
  /** False: it has been answered meanwhile. */
  onAnswer: (message: ComposedMessage) => Promise<boolean>;
}

/** The owner put the plan off, and can have it back. */
export function ParkedPlan({ filing, onApprove }: { filing: boolean; onApprove: () => Promise<unknown> }) {
  const [busy, approve, error] = useTry('Approval of the plan', async () => {
    // Success becomes null and a rejection becomes the text to show, so `error` below is filled
    // from the returned message. What `onApprove` resolves to is dropped.
    return onApprove().then(() => null, toMessage);
  });
  return (
    <div className="space-y-1.5 px-2 py-1">
      <div className="flex items-center gap-2">
        <p className="min-w-0 flex-1 truncate text-sm">Parked — you said not now.</p>
        <Button size="xs" disabled={busy || filing} onClick={approve}>
          {busy ? 'Approving…' : 'Approve the plan'}
        </Button>
      </div>
      {error ? <ErrorNote compact reason={error} /> : null}
    </div>
  );
}

/**
 * A failure with an empty message still has to say something, hence the standard sentence. That
 * this stands below its use does no harm: it is read only on a press, long after the module has
 * loaded.
 */
const toMessage = (failure: Error) => failure.message || 'Your decision couldn’t be saved. Try again.';

export interface ContinueProps {
  /** Steps that could start now. */
  pending: number;
  starting: boolean;
  /** Somebody is at work on the plan. */
  isWorking: boolean;
  /** Failed steps that can be tried again. */
  retrying: number;
  /** A step that can't start until its agent is here. */
  withoutAgent?: Pick<ProjectTask, 'title' | 'plannedRunner'>;
  onContinue: () => Promise<DispatchOutcome>;
  /** Starts a step that the owner stopped. */
  onRestart: (stepId: string) => Promise<DispatchOutcome>;
}

/** Why nothing started, for whoever doesn't see it below. */
export function tellOutcome(outcome: DispatchOutcome): void {
  // Outcomes other than `error` and `held` pass in silence, as there is nothing to explain when
  // work has started.
  if (outcome.kind === 'error') toast.error(`Couldn't start — ${outcome.message}`);
  else if (outcome.kind === 'held') toast(describeHeld(outcome.held));
}

/** Starts what a plan has ready, and says why nothing started. */
export function ContinueWork({
  pending,
  starting,
  isWorking,
  retrying,
  withoutAgent,
  onContinue,
  onRestart,
}: ContinueProps) {
  // What the last attempt from here came to; null before the first one and while one runs. A hold
  // or an error in it keeps the row visible even when nothing is pending.
  const [outcome, setOutcome] = useState<DispatchOutcome | null>(null);
  // It may have been started from elsewhere.
  useEffect(() => {
    // Clears only as work begins. When `isWorking` turns false again the outcome is left alone, so
    // a reason that arrived meanwhile isn't lost.
    if (isWorking) setOutcome(null);
  }, [isWorking]);
  const isHere = useIsHere();
  // Both buttons go through this one function, with `onContinue` or `onRestart` as `start`, so
  // they share the busy state and the place where the outcome is shown.
  const [busy, attempt] = useBusy(async (start: () => Promise<DispatchOutcome>) => {
    // The old reason goes first, or it would stand beside “Starting…” until the new result is in.
    setOutcome(null);
    const result = await start();
    setOutcome(result);
    // Asked after the wait, because the answer can change while `start` runs. If it is false, the
    // outcome is told as a toast instead of being left to the row.
    if (!isHere()) tellOutcome(result);
  });
  // Either the parent knows of a start or one was made from here; both must lock the button,
  // whichever is noticed first.
  const isStarting = starting || busy;
  const held = outcome?.kind === 'held' ? outcome.held : null;
  const stopped = held && resumableHold(held);
  // An error alone doesn't count as another try: with pending 2, retrying 0 and an error, the
  // button still says “Continue”. A hold or one failed step makes it “Try again”.
  const isAnother = retrying > 0 || held !== null;
  // Comes before everything about pending steps, so a missing agent replaces the whole row with
  // its buttons, even if other steps are ready. A start under way still wins over it.
  if (withoutAgent && !isStarting) {
    const agent = agentProductName(withoutAgent.plannedRunner?.agentType ?? '');
    return (
      <p role="status" className="px-2 py-1 text-sm">
        “{withoutAgent.title}” waits for {agent}, which isn’t on this computer. Connect it, or choose another
        agent for the step.
      </p>
    );
  }
  // `retrying` isn't asked here, so failed steps have to be counted in `pending` too if they are
  // to be offered when there is neither a hold nor an error.
  if (pending === 0 && !isStarting && !held && outcome?.kind !== 'error') return null;

  // The order decides: with pending 3 and retrying 1, the row speaks of the one failed step. Null
  // is left for the case where only a hold or an error keeps the row, which then explains itself
  // below.
  const text = isStarting
    ? 'Starting…'
    : retrying > 0
      ? plural(retrying, 'failed step ready to retry', 'failed steps ready to retry')
      : pending > 0
        ? plural(pending, 'subtask ready to start', 'subtasks ready to start')
        : null;
  return (
    <div className="space-y-1.5 px-2 py-1">
      <div className="flex items-center gap-2">
        <p role="status" className="min-w-0 flex-1 truncate text-sm">
          {text}
        </p>
        {stopped?.id && !isStarting ? (
          <Button
            variant="outline"
            size="xs"
            title={`Start "${stopped.title}" again — the rest of the plan follows it.`}
            onClick={() => attempt(() => onRestart(stopped.id))}
          >
            Start it again
          </Button>
        ) : null}
        <Button
          size="xs"
          onClick={() => attempt(onContinue)}
          loading={isStarting}
          icon={isAnother ? <RotateCcw aria-hidden="true" /> : <Play aria-hidden="true" />}
        >
          {isStarting ? 'Starting' : isAnother ? 'Try again' : 'Continue'}
        </Button>
      </div>
      {held ? <p className="text-muted-foreground text-xs">{describeHeld(held)}</p> : null}
      {outcome?.kind === 'error' ? (
        <ErrorNote compact reason={`Couldn't start — ${outcome.message}`} />
      ) : null}
    </div>
  );
}

const contentOf = ({ message }: WaitingMessage) =>
  message.to === 'channel' ? message.content : message.prompt;

const textOf = (waiting: WaitingMessage) => wordsOfMessage(contentOf(waiting));

/** With what stands ahead of the words, for agents only. */
const mentionsOf = (waiting: WaitingMessage): MessageMention[] => {
  const { message } = waiting;
  // Channel messages carry their mentions directly, all others in their options, and either may
  // have none. The tags come from the raw content, not from `textOf`, and are turned into mentions
  // so that both can be listed and counted alike.
  const mentions = message.to === 'channel' ? message.mentions : message.options.mentions;
  return [...(mentions ?? []), ...parseSystemContext(contentOf(waiting)).tags.map(contextItem)];
};

/**
 * The form in which a message returns to the field, made from its words together with all its
 * mentions.
 */
const writtenOf = (waiting: WaitingMessage) => unsentText(textOf(waiting), mentionsOf(waiting));

/** Messages that go out once the agent has answered the one before. */
export function WaitingMessages({
  messages,
  onTakeBack,
  textOnly = false,
}: {
  messages: readonly WaitingMessage[];
  /** Puts what was written back into the field. */
  onTakeBack: (written: string) => void;
  /** The field holds neither files nor mentions: a message with some can only be taken back elsewhere. */
  textOnly?: boolean;
}) {
  // `isPosted` parts the messages into two lists, each message in just one and in the old order.
  // Posted ones can be asked again or left, but their text isn't put back into the field.
  const unsent = messages.filter((waiting) => !isPosted(waiting));
  return (
    <>
      <Unanswered messages={messages.filter(isPosted)} />
      <Unsent messages={unsent} onTakeBack={onTakeBack} textOnly={textOnly} />
    </>
  );
}

/** What everybody can read in the channel, and nobody has answered. */
function Unanswered({ messages }: { messages: readonly WaitingMessage[] }) {
  if (messages.length === 0) return null;
  return (
    <ul aria-label="Without an answer" className="px-2 py-1">
      {messages.map((waiting) => (
        <li key={waiting.id} className="flex min-h-6.5 flex-wrap items-center gap-x-2 text-xs">
          <MessageCircleQuestion aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
          <span className="min-w-0 flex-1 basis-56 truncate text-muted-foreground">
            No answer yet: {textOf(waiting)}
          </span>
          {waiting.error ? (
            <>
              <ErrorNote compact reason={waiting.error} className="min-w-0" />
              <Button variant="ghost" size="xs" onClick={() => sendMessageAgain(waiting)}>
                Ask again
              </Button>
            </>
          ) : (
            <span className="shrink-0 text-faint">
              {waiting.isUnheard ? 'Answered when the connection is back' : 'Answered when the agent is done'}
            </span>
          )}
          <IconButton size="xs" label="Leave it without an answer" onClick={() => takeBackMessage(waiting)}>
            <X aria-hidden="true" />
          </IconButton>
        </li>
      ))}
    </ul>
  );
}

/**
 * Called only for a message without an error of its own; `before` holds those listed above it. A
 * lost connection outweighs everything else. If the first of three has failed, the second and the
 * third both say “Sent after the one above”, as any earlier error counts.
 */
function whenSent({ sentAt, isUnheard }: WaitingMessage, before: readonly WaitingMessage[]): string {
  if (isUnheard) return 'Sent when the connection is back';
  if (sentAt !== undefined) return 'On its way';
  return before.some(({ error }) => error) ? 'Sent after the one above' : 'Sent when the agent is done';
}

function Unsent({
  messages,
  onTakeBack,
  textOnly,
}: {
  messages: readonly WaitingMessage[];
  onTakeBack: (written: string) => void;
  textOnly: boolean;
}) {
  if (messages.length === 0) return null;
  return (
    <ul aria-label="Waiting to be sent" className="px-2 py-1">
      {messages.map((waiting, index) => (
        <li key={waiting.id} className="flex min-h-6.5 flex-wrap items-center gap-x-2 text-xs">
          <Clock aria-hidden="true" className="size-3.5 shrink-0 text-faint" />
          <span className="min-w-0 flex-1 truncate text-muted-foreground">
            {textOf(waiting)}
            <span className="ml-2 text-faint">
              {splitMentions(textOf(waiting), mentionsOf(waiting))
                .trailing.map(({ label }) => label)
                .join(', ')}
            </span>
          </span>
          {waiting.error ? (
            <>
              {waiting.error === HELD_BACK ? (
                <span className="shrink-0 text-faint">{HELD_BACK}</span>
              ) : (
                <ErrorNote compact reason={waiting.error} className="min-w-0" />
              )}
              <Button variant="ghost" size="xs" onClick={() => sendMessageAgain(waiting)}>
                {waiting.error === HELD_BACK ? 'Send' : 'Send again'}
              </Button>
            </>
          ) : (
            <span className="shrink-0 text-faint">{whenSent(waiting, messages.slice(0, index))}</span>
          )}
          {textOnly && mentionsOf(waiting).length > 0 ? null : (
            <IconButton
              size="xs"
              label="Take this message back"
              onClick={() => {
                // It leaves the queue before its text goes to the field, so the same words aren't
                // waiting to be sent while they are being changed. `waiting` is still at hand for
                // `writtenOf` afterwards.
                takeBackMessage(waiting);
                onTakeBack(writtenOf(waiting));
              }}
            >
              <X aria-hidden="true" />
            </IconButton>
          )}
        </li>
      ))}
    </ul>
  );
}
