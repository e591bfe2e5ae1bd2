'use client';

import { useId, useState } from 'react';
import { appTypeMeta } from '@/common/apps/app-types.pure';
import { type AgentAsk, askWords } from '@/common/cards/agent-blocks.pure';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { useKeptState } from '@/src/components/common/kept-state';
import { Button, ErrorNote, Form, Input, useFailure } from '@/src/components/kit';
import type { ProposedApp } from './types';

/** What the agent hears, by which a page finds the app again. */
export const appIsThere = (name: string) => `The app “${name}” is there now.`;

/** An agent would like another app in the project. Agents can't make one; the owner's yes does. */
export function AskCreateAppCard({
  ask,
  disabled = false,
  onAnswer,
  onCreateApp,
}: {
  ask: AgentAsk;
  disabled?: boolean;
  /**
   * The result is awaited, so a rejected promise shows its reason and unlocks the card again.
   */
  onAnswer: (text: string) => unknown;
  /** Makes the app, or throws with the reason why it couldn't. */
  onCreateApp?: (app: ProposedApp) => Promise<unknown>;
}) {
  const id = useId();
  const { appType = '', appFramework, appName } = ask;
  const { title, text } = askWords(ask);
  const { label } = appTypeMeta(appType, appFramework);
  // Kept under the ask's id, so what was typed belongs to this ask. The agent's proposed name is
  // only the starting value.
  const [name, setName] = useKeptState(`new app:${ask.id}`, appName ?? '');
  // Goes from open to busy to answered, or back to open when something throws. Both busy and
  // answered lock the field and the buttons.
  const [state, setState] = useState<'open' | 'busy' | 'answered'>('open');
  const [error, setError] = useFailure('New app');
  const locked = disabled || state !== 'open';

  /** The app that was made here: an answer that didn't reach the agent is sent again without making another. */
  const [made, setMade] = useKeptState<string | null>(`made app:${ask.id}`, null);

  // Wraps either answer into a handler with the same course: lock, clear the old error, act, then
  // stay locked or reopen with the reason. `act` has to throw or reject on failure, since anything
  // else counts as answered.
  const settle = (act: () => Promise<unknown>) => async () => {
    setState('busy');
    setError(null);
    try {
      await act();
      setState('answered');
    } catch (thrown) {
      setError(thrown instanceof Error && thrown.message ? thrown.message : 'That didn’t work. Try again.');
      setState('open');
    }
  };
  const create = settle(async () => {
    // A name that was already used wins over the field. If "Shop" was made but the answer failed,
    // typing "Store" and sending again skips onCreateApp and still tells the agent about "Shop".
    const wanted = made ?? name.trim();
    if (!made) await onCreateApp?.({ name: wanted, type: appType, framework: appFramework });
    // Must stand between the two calls. Set earlier, a failed creation would be skipped on the
    // next try; set after the answer, a failed answer would make the app twice.
    setMade(wanted);
    // Without onCreateApp nothing was made here, so the agent gets a yes instead of the news that
    // the app is there.
    await onAnswer(onCreateApp ? appIsThere(wanted) : `Yes, add the app “${wanted}”.`);
  });
  const decline = settle(async () => onAnswer('Don’t add this app.'));

  return (
    <section aria-label={title} className="w-full max-w-[40rem] rounded-lg border bg-surface p-3.5">
      <div className="flex gap-3">
        <span className="grid size-8 shrink-0 place-items-center rounded-md bg-muted">
          <AppTypeIcon type={appType} framework={appFramework} />
        </span>
        <div className="min-w-0 flex-1">
          <h2 className="font-semibold">{title}</h2>
          <p className="text-muted-foreground">{text ?? label}</p>
        </div>
      </div>
      <Form className="mt-3 flex flex-wrap items-center gap-1.5" onSubmit={create}>
        <label htmlFor={id} className="sr-only">
          Name of the app
        </label>
        <Input
          id={id}
          value={name}
          disabled={locked}
          placeholder={`Name of the ${label.toLowerCase()}`}
          onChange={(event) => setName(event.target.value)}
          className="w-56"
        />
        <Button type="submit" size="sm" disabled={locked || !name.trim()} loading={state === 'busy'}>
          Add the app
        </Button>
        <Button size="sm" variant="ghost" disabled={locked} onClick={decline}>
          Not now
        </Button>
      </Form>
      {error ? <ErrorNote compact reason={error} className="mt-2" /> : null}
    </section>
  );
}
