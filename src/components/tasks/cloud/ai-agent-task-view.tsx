'use client';

import type { ReactNode } from 'react';
import { getProviderImageFromGatewayModelId, prettyModelName } from '@/common/agents/model-names.pure';
import type { AiRequest } from '@/common/cards/ai-request';
import type { AiAgentTask } from '@/common/tasks/ai-agent-task';
import type { TaskArtifact, TaskStep } from '@/src/actions/task-records';
import { describeTaskRun } from '@/src/components/agents/agent-identity';
import { Spinner, StatusPill, type Tone } from '@/src/components/kit';
import { AiRequestCard, type AiRequestCardProps } from '@/src/components/tasks/ai-requests/ai-request-card';
import { CloudArtifactTile } from './cloud-artifact-tile';
import { CloudTaskSteps } from './cloud-task-steps';
import { FollowUpComposer, type FollowUpComposerProps } from './follow-up-composer';

interface TaskRecords {
  task: AiAgentTask;
  steps: readonly TaskStep[];
  artifacts?: readonly TaskArtifact[];
}

export interface AIAgentTaskViewProps
  extends TaskRecords,
    Pick<FollowUpComposerProps, 'onSubtaskCreated' | 'onCancelTask' | 'employeeAiAgentId' | 'env'> {
  isLoadingSteps?: boolean;
  followUpTasks?: readonly TaskRecords[];
  isLoadingFollowUps?: boolean;
  aiRequests?: readonly AiRequest[];
  onRespondToRequest?: AiRequestCardProps['onRespond'];
  onCancelRequest?: AiRequestCardProps['onCancel'];
  hideInput?: boolean;
  onOpenArtifact?: (artifact: TaskArtifact) => void;
  activeArtifactId?: string | null;
}

const LIVE = ['in_progress', 'waiting_human'];
const isLive = ({ status }: Pick<AiAgentTask, 'status'>) => LIVE.includes(status);

/** Where the thread of a cloud task stands, in one word. */
export function threadState(
  task: Pick<AiAgentTask, 'status'>,
  followUps: readonly Pick<AiAgentTask, 'status'>[],
): { label: string; tone: Tone } {
  if (task.status === 'failed') return { label: 'Failed', tone: 'danger' };
  if (task.status === 'waiting_human') return { label: 'Waiting for you', tone: 'warning' };
  if ([task, ...followUps].some(isLive)) return { label: 'In Progress', tone: 'accent' };
  if (task.status === 'cancelled') return { label: 'Stopped', tone: 'neutral' };
  if (task.status === 'pending') return { label: 'Queued', tone: 'neutral' };
  return { label: 'Completed', tone: 'success' };
}

const day = new Intl.DateTimeFormat('en-US', { month: 'short', day: 'numeric', year: 'numeric' });
const NOTHING: readonly never[] = [];

/** One cloud task and what followed on it: who did what, what came of it, and what is still asked. */
export function AIAgentTaskView({
  task,
  steps,
  artifacts,
  isLoadingSteps = false,
  followUpTasks = NOTHING,
  isLoadingFollowUps = false,
  aiRequests = NOTHING,
  onRespondToRequest,
  onCancelRequest,
  hideInput = false,
  onOpenArtifact,
  activeArtifactId,
  ...composer
}: AIAgentTaskViewProps) {
  const live = [task, ...followUpTasks.map((followUp) => followUp.task)].some(isLive);
  const state = threadState(
    task,
    followUpTasks.map((followUp) => followUp.task),
  );
  const records = (entry: TaskRecords): ReactNode => (
    <Records
      key={entry.task.id}
      {...entry}
      requests={aiRequests.filter((request) => request.task_id === entry.task.id)}
      {...{ onRespondToRequest, onCancelRequest, onOpenArtifact, activeArtifactId }}
    />
  );
  return (
    <div className="flex h-full min-h-0 flex-col bg-surface">
      <header className="flex flex-wrap items-center gap-x-3 gap-y-1 border-b px-6 py-3">
        <h1 className="min-w-0 truncate font-semibold text-base">{task.name || 'Untitled task'}</h1>
        <StatusPill {...state} />
        <span className="flex-1" />
        <RunsOn task={task} />
        <time dateTime={task.created_at} className="text-faint text-xs">
          {day.format(new Date(task.created_at))}
        </time>
      </header>
      <div role="log" aria-label="What happened" className="min-h-0 flex-1 overflow-y-auto">
        <div className="mx-auto max-w-[46rem] space-y-6 px-6 py-6">
          {isLoadingSteps ? <Spinner label="Loading..." /> : records({ task, steps, artifacts })}
          {followUpTasks.map(records)}
          {isLoadingFollowUps && !isLive(task) ? <Spinner label="Loading updates..." /> : null}
        </div>
      </div>
      {hideInput ? null : (
        <div className="mx-auto w-full max-w-[46rem] px-6 pb-4">
          <FollowUpComposer taskId={task.id} projectId={task.project_id} running={live} {...composer} />
        </div>
      )}
    </div>
  );
}

function RunsOn({ task }: { task: AiAgentTask }) {
  if (!task.model) return null;
  const { agent, model, effort } = describeTaskRun(task);
  const picture = agent.isLocal ? agent.icon : getProviderImageFromGatewayModelId(task.model);
  const text = agent.isLocal
    ? [agent.name, model && prettyModelName(model), effort].filter(Boolean).join(' · ')
    : prettyModelName(task.model);
  return (
    <span className="flex items-center gap-1.5 text-muted-foreground text-xs">
      {picture ? (
        // biome-ignore lint/performance/noImgElement: a small file of this page server
        <img src={picture} alt="" width={14} height={14} className="rounded-[3px] object-contain" />
      ) : null}
      {text}
    </span>
  );
}

function Records({
  task,
  steps,
  artifacts = NOTHING,
  requests,
  onRespondToRequest,
  onCancelRequest,
  onOpenArtifact,
  activeArtifactId,
}: TaskRecords &
  Pick<
    AIAgentTaskViewProps,
    'onRespondToRequest' | 'onCancelRequest' | 'onOpenArtifact' | 'activeArtifactId'
  > & { requests: readonly AiRequest[] }) {
  return (
    <section aria-label={task.name ?? undefined} className="space-y-3">
      <p className="whitespace-pre-wrap rounded-lg bg-muted px-4 py-3 text-base">{task.task}</p>
      <CloudTaskSteps task={task} steps={steps} settled={!isLive(task)} />
      {artifacts.length > 0 ? (
        <div className="grid gap-2 sm:grid-cols-2">
          {artifacts.map((artifact) => (
            <CloudArtifactTile
              key={artifact.id}
              artifact={artifact}
              active={artifact.id === activeArtifactId}
              onOpen={onOpenArtifact}
            />
          ))}
        </div>
      ) : null}
      {onRespondToRequest
        ? requests.map((request) => (
            <AiRequestCard
              key={request.id}
              request={request}
              onRespond={onRespondToRequest}
              onCancel={onCancelRequest}
            />
          ))
        : null}
    </section>
  );
}
