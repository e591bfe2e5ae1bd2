'use client';

import { MessageCircleQuestionMark } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useId, useState } from 'react';
import { type AgentAsk, askTitle, askWords, isActionableAsk } from '@/common/cards/agent-blocks.pure';
import { Button, cn, Field, Input, useFailure, ValueInput } from '@/src/components/kit';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import { AskCreateAppCard } from './ask-create-app-card';
import type { ProposedApp } from './types';

export interface TaskAskCardProps {
  ask: AgentAsk;
  /** The agent's turn isn't over yet. */
  disabled?: boolean;
  onAnswer: (text: string) => unknown;
  /** Takes a secret to where it is kept. It never becomes part of a message. */
  onGiveSecret?: (value: string) => unknown;
  onCreateApp?: (app: ProposedApp) => Promise<unknown>;
}

/** One question of an agent, to be answered with a press or in words. */
export function TaskAskCard(props: TaskAskCardProps) {
  // Each branch is a component of its own, so each keeps its own hooks and state. Whatever is
  // neither create_app nor secret, confirm and choice included, ends up in QuestionAsk.
  if (props.ask.kind === 'create_app') return <AskCreateAppCard {...props} />;
  return props.ask.kind === 'secret' ? <SecretAsk {...props} /> : <QuestionAsk {...props} />;
}

/**
 * Takes the whole props so callers can spread them, but reads only the ask and the children.
 */
function AskFrame({ ask, children }: TaskAskCardProps & { children: ReactNode }) {
  const { title, text } = askWords(ask);
  return (
    <section
      aria-label={title}
      className="w-full max-w-[40rem] rounded-lg border border-(--bm-warning-dot)/45 bg-surface p-3.5"
    >
      <div className="flex gap-2.5">
        <MessageCircleQuestionMark aria-hidden="true" className="mt-0.5 size-4 shrink-0 text-warning" />
        <div className="min-w-0 flex-1">
          <h2 className="break-words font-semibold">{title}</h2>
          {text ? <p className="whitespace-pre-line break-words text-muted-foreground">{text}</p> : null}
          {isActionableAsk(ask.kind) ? (
            <p className="mt-1 text-muted-foreground text-xs">
              This one needs something done on your computer. Answer in words here, or open the app tab to do
              it.
            </p>
          ) : null}
          {children}
        </div>
      </div>
    </section>
  );
}

const WAITING = 'Waiting for the agent to finish this turn.';
/**
 * Serves as both the starting state and the reset. The cast widens picked, which would otherwise
 * be typed as null alone and refuse a choice's value.
 */
const NOTHING = { picked: null as string | null, typed: '' };

function QuestionAsk(props: TaskAskCardProps) {
  const { ask, disabled = false, onAnswer } = props;
  // Both halves share one state because they exclude each other: picking empties the field, and
  // typing drops the pick. Typing only spaces keeps the pick.
  const [{ picked, typed }, setState] = useState(NOTHING);
  const name = useId();
  // A choice ask that comes without choices falls back to the plain text field.
  const choices = ask.kind === 'choice' ? (ask.choices ?? []) : [];
  const label = choices.length > 0 ? 'Another answer' : 'Your answer';
  // Compares with null rather than testing for truth, so a choice whose value is an empty string
  // still counts as picked.
  const ready = !disabled && (picked !== null || typed.trim() !== '');

  const send = () => {
    // Enter in the field comes here without passing the button, so the button's disabled state
    // alone wouldn't stop an empty answer.
    if (!ready) return;
    const choice = choices.find(({ value }) => value === picked);
    // The agent gets the words a person saw, not the value behind them: picking value "b" labelled
    // "Use the second one" sends the label. Typed text goes first, trimmed, and an empty label
    // gives way to the value.
    onAnswer(typed.trim() || choice?.label || picked || '');
    setState(NOTHING);
  };

  // Stands after the hooks, which must run in the same order for every kind. A press sends its
  // fixed sentence at once, past picked, typed and send.
  if (ask.kind === 'confirm') {
    return (
      <AskFrame {...props}>
        <div className="mt-3 flex gap-1.5">
          <Button size="sm" disabled={disabled} onClick={() => onAnswer('Yes, go ahead.')}>
            Yes, go ahead
          </Button>
          <Button
            size="sm"
            variant="outline"
            disabled={disabled}
            onClick={() => onAnswer('No — don’t do that.')}
          >
            No
          </Button>
        </div>
        {disabled ? <p className="mt-2 text-faint text-xs">{WAITING}</p> : null}
      </AskFrame>
    );
  }
  // On a first press the click handler still sees the old pick and does nothing, so onChange sets
  // the new one. A second press brings no change event, and the click handler clears it.
  return (
    <AskFrame {...props}>
      {choices.length > 0 ? (
        <div role="radiogroup" aria-label={askTitle(ask)} className="mt-2.5 space-y-1">
          {choices.map(({ value, label: text }) => (
            <label
              key={value}
              className={cn(
                'flex items-center gap-2.5 rounded-md border px-3 py-2 has-focus-visible:outline-2 has-focus-visible:outline-ring',
                picked === value ? 'border-primary/60 bg-primary-soft' : 'hover:bg-accent',
                disabled && 'bm-recedes',
              )}
            >
              <input
                type="radio"
                name={name}
                checked={picked === value}
                disabled={disabled}
                // Pressing the picked one takes it back, which a radio button alone wouldn't do.
                onClick={() => picked === value && setState(NOTHING)}
                onChange={() => setState({ picked: value, typed: '' })}
                className="accent-primary outline-none"
              />
              <span className="min-w-0 break-words">{text}</span>
            </label>
          ))}
        </div>
      ) : null}
      <Field label={label} className="mt-3">
        {(control) => (
          <Input
            {...control}
            value={typed}
            disabled={disabled}
            placeholder={choices.length > 0 ? 'Or type another answer…' : 'Type your answer…'}
            onChange={({ target }) =>
              setState({ picked: target.value.trim() ? null : picked, typed: target.value })
            }
            onKeyDown={onEnter(send)}
          />
        )}
      </Field>
      <div className="mt-2.5 flex items-center gap-2.5">
        <Button size="sm" disabled={!ready} onClick={send}>
          Send answer
        </Button>
        <p className="text-faint text-xs">
          {disabled ? WAITING : ready ? '' : 'Pick one, or type your own answer.'}
        </p>
      </div>
    </AskFrame>
  );
}

/** The value goes where it is kept; the talk hears only that it was given. */
function SecretAsk(props: TaskAskCardProps) {
  const { ask, disabled = false, onGiveSecret } = props;
  const [value, setValue] = useState('');
  // Reports unsaved input for as long as the field holds anything; emptying it after a successful
  // save ends that.
  useUnsaved('keys', value !== '');
  // Goes from open to busy to given, and back to open on failure. Nothing here leads out of given,
  // so the field returns only with a new mount.
  const [state, setState] = useState<'open' | 'busy' | 'given'>('open');
  const [error, setError] = useFailure(ask.key ?? 'Your answer');
  const key = ask.key ?? 'Value';

  const give = async () => {
    // Enter and the button both come through here. The value isn't trimmed: spaces count as input
    // and are handed on as typed.
    if (!value || disabled || !onGiveSecret) return;
    setState('busy');
    setError(null);
    try {
      // Inside the try, a handler that throws at once and one whose promise rejects both end in
      // the catch. One that returns no promise counts as done.
      await onGiveSecret(value);
      // Drops the secret from the state as soon as it is handed over. After a failure it stays, so
      // that a retry needs no second paste.
      setValue('');
      setState('given');
    } catch (thrown) {
      // An Error's own message is shown if it has one; anything else thrown gets the general
      // sentence.
      setError(
        thrown instanceof Error && thrown.message ? thrown.message : 'It couldn’t be saved. Try again.',
      );
      setState('open');
    }
  };
  if (state === 'given') {
    return (
      <AskFrame {...props}>
        <p className="mt-1.5 text-muted-foreground">You gave it. It isn’t shown here.</p>
      </AskFrame>
    );
  }
  // Without onGiveSecret there is no field, only the advice to add the variable by hand. LiveAsks
  // leaves it out when the thread has no onAnswerAsk.
  return (
    <AskFrame {...props}>
      {onGiveSecret ? (
        <Field label={key} error={error} hint="It is never written into the conversation." className="mt-3">
          {(control) => (
            <div className="flex gap-1.5">
              <ValueInput
                {...control}
                masked
                value={value}
                disabled={disabled || state === 'busy'}
                placeholder={`Paste ${ask.key ?? 'the value'}…`}
                onChange={({ target }) => setValue(target.value)}
                onKeyDown={onEnter(give)}
              />
              <Button size="sm" disabled={!value || disabled || state === 'busy'} onClick={give}>
                Save
              </Button>
            </div>
          )}
        </Field>
      ) : (
        <p className="mt-1.5 text-muted-foreground">
          Add {key} to the app’s variables, then say that it is there.
        </p>
      )}
      {disabled ? <p className="mt-2 text-faint text-xs">{WAITING}</p> : null}
    </AskFrame>
  );
}

const onEnter = (act: () => unknown) => (event: KeyboardEvent) => {
  // Shift+Enter is let through, and so is the Enter that confirms a word in an input method, which
  // would otherwise send a half-written answer.
  if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
  event.preventDefault();
  act();
};
