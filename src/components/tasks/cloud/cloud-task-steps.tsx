'use client';

import { useState } from 'react';
import { initialsFor, plural } from '@/common/text/title-case.pure';
import type { TaskStep } from '@/src/actions/task-records';
import { resolveTaskAgent } from '@/src/components/agents/agent-identity';
import { Button, StatusDot } from '@/src/components/kit';
import { AiAgentTaskChatStep } from './cloud-step-row';

export interface StepGroup {
  /**
   * `null` gathers the steps whose `agent_id` is null; they form a group of their own like those
   * of a named agent.
   */
  agent: string | null;
  steps: TaskStep[];
}

/** The steps of each agent, in the order in which the agents came to work. */
export function groupByAgent(steps: readonly TaskStep[]): StepGroup[] {
  // A Map keeps its keys in the order of their first insertion, which is what puts the groups in
  // order. Steps of agents a, b, a give two groups: a with two steps, then b with one.
  const groups = new Map<string | null, TaskStep[]>();
  for (const step of steps) groups.set(step.agent_id, [...(groups.get(step.agent_id) ?? []), step]);
  return [...groups].map(([agent, own]) => ({ agent, steps: own }));
}

/** What the agents of a cloud task did, each with its own steps. */
export function CloudTaskSteps({
  task,
  steps,
  settled,
}: {
  task: Parameters<typeof resolveTaskAgent>[0];
  steps: readonly TaskStep[];
  settled: boolean;
}) {
  // `resolveTaskAgent` turns the id into the `name` and `icon` that `AgentSteps` takes, by way of
  // the spread.
  return groupByAgent(steps).map(({ agent, steps: own }) => (
    <AgentSteps key={agent ?? ''} {...resolveTaskAgent(task, agent)} steps={own} settled={settled} />
  ));
}

/**
 * With three steps there is no button and the list stays in view; from the fourth step on the
 * header gets one.
 */
const FOLDS_FROM = 4;

function AgentSteps({
  name,
  icon,
  steps,
  settled,
}: {
  name: string;
  icon: string;
  steps: readonly TaskStep[];
  settled: boolean;
}) {
  // Starts unfolded, so a long list is in full view until the user hides it. The state belongs to
  // one agent's section.
  const [open, setOpen] = useState(true);
  const done = steps.filter(({ status }) => status === 'completed').length;
  // Once the task is settled, a step still marked `in_progress` no longer lights the dot.
  const works = !settled && steps.some(({ status }) => status === 'in_progress');
  const folds = steps.length >= FOLDS_FROM;
  return (
    <section aria-label={name} className="rounded-lg border bg-surface p-2">
      <header className="flex items-center gap-2 px-2 py-1.5">
        {icon ? (
          // biome-ignore lint/performance/noImgElement: a small file of this page server
          <img src={icon} alt="" className="size-6 rounded-full object-cover" />
        ) : (
          <span className="grid size-6 place-items-center rounded-full bg-muted text-xs">
            {initialsFor(name)}
          </span>
        )}
        <h3 className="font-medium">{name}</h3>
        <span className="text-faint text-xs tabular-nums">
          {done}/{steps.length}
        </span>
        {works ? <StatusDot status="working" size={6} /> : null}
        {folds ? (
          <Button
            variant="ghost"
            size="xs"
            className="ml-auto"
            aria-expanded={open}
            onClick={() => setOpen(!open)}
          >
            {open ? 'Hide' : 'Show'} {plural(steps.length, 'step')}
          </Button>
        ) : null}
      </header>
      {open || !folds ? (
        <ol>
          {steps.map((step) => (
            <AiAgentTaskChatStep key={step.id} step={step} />
          ))}
        </ol>
      ) : null}
    </section>
  );
}
