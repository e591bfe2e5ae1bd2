'use client';

import { Paperclip } from 'lucide-react';
import { useMemo, useState } from 'react';
import { parseSystemContext, wordsOfPrompt } from '@/common/mentions/context-block.pure';
import type { AiAgentTask } from '@/common/tasks/ai-agent-task';
import { initialsFor, plural } from '@/common/text/title-case.pure';
import type { TaskArtifact, TaskStep } from '@/src/actions/task-records';
import { getAgentInfo } from '@/src/components/agents/agent-identity';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, Spinner, type Status, StatusDot } from '@/src/components/kit';
import { LocalArtifactGrid } from '@/src/components/tasks/artifacts/local-artifact-card';
import { deduplicateArtifacts } from '@/src/components/tasks/artifacts/merge-artifacts.pure';
import { CloudArtifactTile, isAtHand } from '@/src/components/tasks/cloud/cloud-artifact-tile';
import { AiAgentTaskChatStep } from '@/src/components/tasks/cloud/cloud-step-row';
import { SentTags } from '@/src/components/tasks/composer/sent-prompt';
import { useSubAgentStore } from '@/src/stores/sub-agents';

export interface VoiceTask {
  task: AiAgentTask;
  steps: readonly TaskStep[];
  artifacts: readonly TaskArtifact[];
}

const STATUS: Readonly<Record<string, [label: string, dot: Status]>> = {
  pending: ['Pending', 'idle'],
  in_progress: ['Working', 'working'],
  completed: ['Done', 'success'],
  failed: ['Failed', 'failed'],
  waiting_human: ['Waiting', 'waiting'],
  cancelled: ['Cancelled', 'idle'],
};

interface StepGroup {
  agentId: string;
  steps: TaskStep[];
}

/** Steps in a row by one agent belong together; an agent that comes back later has another group. */
export function groupSteps(steps: readonly TaskStep[]): StepGroup[] {
  const groups: StepGroup[] = [];
  for (const step of steps) {
    const agentId = step.agent_id || 'general';
    const last = groups.at(-1);
    if (last?.agentId === agentId) last.steps.push(step);
    else groups.push({ agentId, steps: [step] });
  }
  return groups;
}

/** A task that was started in a conversation: where it stands, what its agents did and what they made. */
export function VoiceTaskCard({ task, steps, artifacts }: VoiceTask) {
  const [open, setOpen] = useState(false);
  const [label, dot] = STATUS[task.status] ?? STATUS.pending!;
  const { tags } = useMemo(() => parseSystemContext(task.task ?? ''), [task.task]);
  const made = useMemo(() => deduplicateArtifacts(artifacts), [artifacts]);
  const last = steps.at(-1);
  const title = wordsOfPrompt(task.task ?? '') || task.task || 'Untitled task';
  return (
    <section
      aria-label={title}
      className="space-y-2 rounded-lg border bg-surface p-3"
      style={{ animation: 'voice-bubble-in 0.35s ease-out' }}
    >
      <header className="flex items-start gap-2">
        <span className="mt-1.5">
          <StatusDot status={dot} size={7} />
        </span>
        <div className="min-w-0 flex-1 space-y-1">
          <SentTags tags={tags} />
          <p className="break-words font-medium">{title}</p>
          <p className="flex items-center gap-2 text-muted-foreground text-xs">
            {task.status === 'in_progress' ? <Spinner label={label} /> : label}
            {made.length > 0 ? (
              <span className="flex items-center gap-1" title={plural(made.length, 'file')}>
                <Paperclip aria-hidden="true" className="size-3" />
                {made.length}
              </span>
            ) : null}
          </p>
          {task.status === 'failed' && task.error_message ? (
            <p className="break-words text-danger text-xs">{task.error_message}</p>
          ) : null}
          {!open && last ? (
            <p className="truncate text-muted-foreground text-xs">{last.description || last.name}</p>
          ) : null}
        </div>
      </header>
      {steps.length > 0 ? (
        <Button size="xs" variant="ghost" aria-expanded={open} onClick={() => setOpen(!open)}>
          {open ? 'Hide' : 'Show'} {plural(steps.length, 'step')}
        </Button>
      ) : null}
      {open ? groupSteps(steps).map((group) => <AgentStepGroup key={group.steps[0]!.id} {...group} />) : null}
      {made.length > 0 ? (
        <div className="space-y-2">
          <h4 className="flex justify-between text-xs">
            <span className="font-medium">Deliverables</span>
            <span className="text-faint">{plural(made.length, 'file')}</span>
          </h4>
          <LocalArtifactGrid artifacts={made.filter(isAtHand)} />
          {made
            .filter((item) => !isAtHand(item))
            .map(({ artifact, r2Url }) => (
              <CloudArtifactTile
                key={artifact.id}
                artifact={artifact}
                copy={r2Url}
                onOpen={({ url }) => openExternalUrl(url)}
              />
            ))}
        </div>
      ) : null}
    </section>
  );
}

const FOLDS_FROM = 4;

function AgentStepGroup({ agentId, steps }: StepGroup) {
  // Names and pictures of the account's own agents may come later.
  useSubAgentStore();
  const [open, setOpen] = useState(true);
  const { name, image } = getAgentInfo(agentId);
  const done = steps.filter(({ status }) => status === 'completed').length;
  const folds = steps.length >= FOLDS_FROM;
  return (
    <section aria-label={name} className="space-y-1">
      <header className="flex h-6 items-center gap-2 text-xs">
        {image ? (
          // biome-ignore lint/performance/noImgElement: a small file of this page server
          <img src={image} alt="" className="size-5 rounded-full object-cover" />
        ) : (
          <span className="grid size-5 place-items-center rounded-full bg-muted text-2xs">
            {initialsFor(name)}
          </span>
        )}
        <span className="font-medium">{name}</span>
        <span className="text-faint tabular-nums">
          {done}/{steps.length}
        </span>
        {steps.some(({ status }) => status === 'in_progress') ? (
          <StatusDot status="working" size={6} />
        ) : null}
        {folds ? (
          <Button
            size="xs"
            variant="ghost"
            className="ml-auto"
            aria-expanded={open}
            onClick={() => setOpen(!open)}
          >
            {open ? 'Hide' : 'Show'} {steps.length} steps
          </Button>
        ) : null}
      </header>
      {open || !folds ? (
        <ol className="rounded-md border bg-raised p-1">
          {steps.map((step) => (
            <AiAgentTaskChatStep key={step.id} step={step} />
          ))}
        </ol>
      ) : null}
    </section>
  );
}
