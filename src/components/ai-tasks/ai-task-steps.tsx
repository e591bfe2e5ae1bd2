'use client';

import { useState } from 'react';
import { isLocalAskId } from '@/common/cards/ai-request';
import { isRecord } from '@/common/daemon/json.pure';
import type { AiAgentTask, TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import { countDone, isSaid } from '@/common/tasks/ai-task-talk.pure';
import { readTime } from '@/common/text/relative-time.pure';
import { initialsFor, plural } from '@/common/text/title-case.pure';
import { resolveTaskAgent } from '@/src/components/agents/agent-identity';
import { cardOf, isWaitingCard } from '@/src/components/conversation/cards/genui-renderer';
import { isSettled } from '@/src/components/conversation/questions/requests/request-lifecycle.pure';
import { stepOutcome } from '@/src/components/conversation/steps/step-outcome.pure';
import { Button, cn, StatusDot } from '@/src/components/kit';
import { AiAgentTaskChatStep } from './cloud-step-row';
import { SaidStep } from './task-talk';

export interface StepGroup {
  agent: string | null;
  steps: TaskStep[];
}

/** Who worked when: an agent that others took over from, and that came back, has a group for each time. */
export function groupByAgent(steps: readonly TaskStep[]): StepGroup[] {
  const groups: StepGroup[] = [];
  for (const step of steps) {
    const agent = step.agent_id;
    const last = groups.at(-1);
    if (last?.agent === agent) last.steps.push(step);
    else groups.push({ agent, steps: [step] });
  }
  return groups;
}

/** Each answered question with the steps before it, and apart from them what an agent did with the last answer. */
export function partedByAnswers(steps: readonly TaskStep[], requests: readonly AiRequest[]) {
  const parts: { before: TaskStep[]; request: AiRequest }[] = [];
  let rest = [...steps];
  // Agents of this computer have their questions among their steps.
  const answered = requests.filter((request) => isSettled(request) && !isLocalAskId(request.id));
  for (const request of answered.sort((a, b) => readTime(a.created_at) - readTime(b.created_at))) {
    const next = rest.findIndex((step) => readTime(step.created_at) > readTime(request.created_at));
    if (next < 0) break;
    parts.push({ before: rest.slice(0, next), request });
    rest = rest.slice(next);
  }
  return { parts, rest };
}

const NOTES = ['verify', 'page_check', 'change_summary'];

/** What this app notes down after a run. */
const isOwnLook = ({ metadata }: Pick<TaskStep, 'metadata'>) => NOTES.includes(String(metadata?.ref_type));

/** Without a failed check the list of what was made tells it better. */
export const isNote = (step: Pick<TaskStep, 'metadata' | 'status'>) =>
  isOwnLook(step) && step.status !== 'failed';

/** What changed is told by its step alone; it comes after the agent's last words. Most answers change nothing. */
const isSummary = ({ metadata, status, results }: TaskStep) =>
  metadata?.ref_type === 'change_summary' &&
  status === 'completed' &&
  isRecord(results) &&
  Boolean(stepOutcome({ output: results }).diff?.files);

/** The steps, and apart from them the words that an agent closed with. */
export function closingWords(steps: readonly TaskStep[]): { done: TaskStep[]; closing: TaskStep | null } {
  const own = steps.filter((step) => !isNote(step));
  const last = own.findLast((step) => !isOwnLook(step));
  const closing = last && isSaid(last) ? last : null;
  const done = own.filter((step) => step !== closing);
  return { done: [...done, ...steps.filter(isSummary)], closing };
}

/** Cards stand by themselves between the lists of what was done. */
function besideCards(steps: readonly TaskStep[]): TaskStep[][] {
  const blocks: TaskStep[][] = [];
  for (const step of steps) {
    const last = blocks.at(-1);
    if (last && !cardOf(step) && !cardOf(last[0]!)) last.push(step);
    else blocks.push([step]);
  }
  return blocks;
}

interface StepsProps {
  steps: readonly TaskStep[];
  settled: boolean;
  /** An answer to a card was recorded. */
  onAnswered?: () => void;
}

/** What the agents of an AI task did, each with its own steps. */
export function AiTaskSteps({ task, steps, ...rest }: StepsProps & { task: AiAgentTask }) {
  return groupByAgent(steps).map(({ agent, steps: own }) => (
    <AgentSteps key={own[0]!.id} task={task} {...resolveTaskAgent(task, agent)} steps={own} {...rest} />
  ));
}

const FOLDS_FROM = 4;

function AgentSteps({
  task,
  name,
  icon,
  steps,
  settled,
  onAnswered,
}: StepsProps & { task: AiAgentTask; name: string; icon: string }) {
  const [open, setOpen] = useState(true);
  const { done: rows, closing } = closingWords(steps);
  const work = rows.filter((step) => !isSaid(step));
  const done = countDone(work, task);
  const works = !settled && work.some(({ status }) => status === 'in_progress');
  const folds = work.length >= FOLDS_FROM;
  const shown = open || !folds ? rows : rows.filter(isWaitingCard);
  return (
    <section aria-label={name} className="space-y-2">
      <header className="flex h-7 items-center gap-2">
        {icon ? (
          // biome-ignore lint/performance/noImgElement: a small file of this page server
          <img src={icon} alt="" className="size-6 rounded-full object-cover" />
        ) : (
          <span className="grid size-6 place-items-center rounded-full bg-muted text-xs">
            {initialsFor(name)}
          </span>
        )}
        <h2 className="font-medium">{name}</h2>
        {work.length > 0 ? (
          <span
            aria-live="off"
            className="text-faint text-xs tabular-nums"
            title={`${done} of ${plural(work.length, 'step')} done`}
          >
            {done}/{work.length}
          </span>
        ) : null}
        {works ? <StatusDot status="working" size={6} /> : null}
        {folds ? (
          <Button
            variant="ghost"
            size="xs"
            className="ml-auto"
            aria-expanded={open}
            onClick={() => setOpen(!open)}
          >
            {open ? 'Hide' : 'Show'} {plural(work.length, 'step')}
          </Button>
        ) : null}
      </header>
      {besideCards(shown).map((block) => (
        <ol key={block[0]!.id} className={cn(!cardOf(block[0]!) && 'rounded-lg border bg-surface p-1.5')}>
          {block.map((step) =>
            isSaid(step) ? (
              <li key={step.id} className="px-2 py-1.5">
                <SaidStep step={step} />
              </li>
            ) : (
              <AiAgentTaskChatStep
                key={step.id}
                step={step}
                projectId={task.project_id}
                onAnswered={onAnswered}
              />
            ),
          )}
        </ol>
      ))}
      {closing ? <SaidStep isLast step={closing} /> : null}
    </section>
  );
}
