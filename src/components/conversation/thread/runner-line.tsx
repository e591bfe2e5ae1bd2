import { agentProductName } from '@/common/agents/agent-catalogue';
import { stripGatewayPrefix } from '@/common/agents/model-ids.pure';
import {
  getProviderImageFromGatewayModelId,
  prettyModelName,
  providerImage,
} from '@/common/agents/model-names.pure';
import { agentTool } from '@/common/agents/tools';
import type { ProjectTask, TaskRunner } from '@/common/records/project-task';
import { cn } from '@/src/components/kit';

function pictureOf(agentType: string | null | undefined, model: string | null | undefined): string | null {
  if (model && stripGatewayPrefix(model) !== model) return getProviderImageFromGatewayModelId(model);
  const maker = agentTool(agentType)?.maker;
  return maker ? providerImage(maker) : null;
}

/** Which agent, model and effort a piece of work runs on; nothing while none of them is known. */
export function RunnerLine({
  agentType,
  model,
  effort,
  planned = false,
  className,
}: Partial<TaskRunner> & {
  /** Nothing has run yet. */
  planned?: boolean;
  className?: string;
}) {
  if (!agentType && !model && !effort) return null;
  const picture = pictureOf(agentType, model);
  const detail = [model ? prettyModelName(model) : '', effort].filter(Boolean).join(' · ');
  return (
    <span
      title={planned ? 'Nothing has run yet — this is what it would run on' : undefined}
      className={cn(
        'inline-flex min-w-0 items-center gap-1 text-faint text-xs',
        planned && 'italic',
        className,
      )}
    >
      {agentType ? (
        <span className={detail ? 'shrink-0' : 'truncate'}>{agentProductName(agentType)}</span>
      ) : null}
      {agentType && detail ? <span aria-hidden="true">·</span> : null}
      {picture && detail ? (
        // biome-ignore lint/performance/noImgElement: a small file of this page server
        <img alt="" src={picture} width={12} height={12} className="shrink-0 rounded-[3px] object-contain" />
      ) : null}
      {detail ? <span className="truncate">{detail}</span> : null}
    </span>
  );
}

type StepRunner = TaskRunner & { planned: boolean };

/** What a step of a plan ran on; until it has started, what it would run on. */
export function stepRunsOn(step: ProjectTask, fallback?: Partial<TaskRunner>): StepRunner {
  if (step.status !== 'todo' && step.agentType) {
    return { agentType: step.agentType, model: step.agentModel, effort: step.agentEffort, planned: false };
  }
  return stepWillRunOn(step, fallback);
}

/** What a step would run on if it began now, whoever tried it before. */
export function stepWillRunOn(step: ProjectTask, fallback?: Partial<TaskRunner>): StepRunner {
  const { agentType = null, model = null, effort = null } = step.plannedRunner ?? fallback ?? {};
  return { agentType, model, effort, planned: true };
}
