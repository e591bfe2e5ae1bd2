'use client';

import { Check, CircleAlert } from 'lucide-react';
import { useState } from 'react';
import { useTick } from '@/src/components/common/use-tick';
import { cn, Spinner } from '@/src/components/kit';

/** What takes its time on the way to an app; "agent" only where somebody asked for something along with it. */
export type CreateAppStep = 'infra' | 'code' | 'agent';

/**
 * The order matters: whether a step is done or waiting follows from its position here. What a step
 * includes is listed only while that step is under way.
 */
const STEPS: { id: CreateAppStep; label: string; includes: string[] }[] = [
  {
    id: 'infra',
    label: 'Set up the app',
    includes: ['Its place in the project', 'A repository for its code', 'Its first settings'],
  },
  {
    id: 'code',
    label: 'Bring its code to this computer',
    includes: ['A folder of its own', 'The code it starts from'],
  },
  { id: 'agent', label: 'Start the agent on your request', includes: [] },
];

/**
 * Milliseconds after which the elapsed time is shown with a reassurance that the step hasn't
 * failed.
 */
const LONG_MS = 45_000;

/** How far an app is that is being made, or at which step that ended. */
export function CreateAppSteps({
  at,
  failed = false,
  withRequest = false,
}: {
  at: CreateAppStep;
  failed?: boolean;
  withRequest?: boolean;
}) {
  // Filtered before the position is looked up, so that the index of the current step and those in
  // the list below count the same entries.
  const steps = STEPS.filter(({ id }) => withRequest || id !== 'agent');
  const current = steps.findIndex(({ id }) => id === at);
  return (
    <div className="space-y-3">
      <ol aria-label="Steps" className="space-y-2">
        {steps.map(({ id, label, includes }, index) => {
          // Steps before the current one are done and those after it are waiting; a failure marks
          // just the current one. At "code" with a request, index 1 is current, so "infra" at 0 is
          // done and "agent" at 2 is waiting.
          const state = index < current ? 'done' : index > current ? 'waiting' : failed ? 'failed' : 'active';
          return (
            <li key={id} aria-current={index === current ? 'step' : undefined} className="flex gap-2.5">
              <span className="grid size-5 shrink-0 place-items-center">
                <StepMark state={state} />
              </span>
              <span className={cn('min-w-0', state === 'waiting' && 'text-faint')}>
                {label}
                {state === 'active' && includes.length > 0 ? (
                  <span className="block text-muted-foreground text-xs">{includes.join(' · ')}</span>
                ) : null}
              </span>
            </li>
          );
        })}
      </ol>
      {failed ? null : <Elapsed key={at} />}
    </div>
  );
}

/**
 * The marks for done and failed carry a label, because the text beside them doesn't say how the
 * step went. The dot of a waiting step is decoration and hidden from screen readers.
 */
function StepMark({ state }: { state: 'done' | 'waiting' | 'failed' | 'active' }) {
  if (state === 'active') return <Spinner />;
  if (state === 'done') return <Check aria-label="Done" className="size-4 text-success" />;
  if (state === 'failed') return <CircleAlert aria-label="Failed" className="size-4 text-danger" />;
  return <span aria-hidden="true" className="size-1.5 rounded-full bg-input" />;
}

/** Counted anew for each step. */
function Elapsed() {
  // The function runs once, when the component is mounted. The parent uses the step as its key, so
  // the next step mounts a new one and the count starts from zero.
  const [since] = useState(() => Date.now());
  // The tick may be slightly older than the moment of mounting. The lower bound keeps that from
  // showing as a negative time.
  const passed = Math.max(0, useTick(true) - since);
  // Rounded down: 1,999 ms shows as 1s. The longer text begins just past 45,000 ms and so starts
  // out with 45s.
  const seconds = Math.floor(passed / 1000);
  return (
    <p className="text-faint text-xs tabular-nums">
      {passed > LONG_MS
        ? `Still working — ${seconds}s. Longer than usual, but it hasn't failed.`
        : `${seconds}s elapsed`}
    </p>
  );
}
