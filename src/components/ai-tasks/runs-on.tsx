/*
 * Shows in one line who works on a task. Both exports read the task through describeTaskRun and
 * split on whether its agent is local: a local one is shown by its mark, name, model and effort,
 * with absent parts left out, any other by the provider image and model name derived from
 * task.model.
 */
import {
  formatModelName,
  getProviderImageFromGatewayModelId,
  getProviderSlugFromGatewayModelId,
  prettyModelName,
} from '@/common/agents/model-names.pure';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { describeTaskRun } from '@/src/components/agents/agent-identity';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { ProviderAvatar } from '@/src/components/agents/provider-avatar';

/** Whether more is known than which agent it is. */
export function namesModel(task: AiAgentTask): boolean {
  const { agent, model, effort } = describeTaskRun(task);
  // A local agent with neither a model nor an effort gives false; any other agent gives true
  // without a look at them.
  return !agent.isLocal || Boolean(model || effort);
}

/** Who works on a task, and on which model. */
export function RunsOn({ task }: { task: AiAgentTask }) {
  // This also holds for local agents, whose branch doesn't read task.model.
  if (!task.model) return null;
  const { agent, model, effort } = describeTaskRun(task);
  return (
    <span className="flex min-w-0 items-center gap-1.5 text-muted-foreground text-xs">
      {agent.isLocal ? (
        <>
          <AgentMark agent={agent.id} size={14} />
          <span className="truncate">
            {[agent.name, model && prettyModelName(model), effort].filter(Boolean).join(' · ')}
          </span>
        </>
      ) : (
        <>
          <ProviderAvatar
            size={14}
            src={getProviderImageFromGatewayModelId(task.model)}
            providerSlug={getProviderSlugFromGatewayModelId(task.model)}
          />
          <span className="truncate">{formatModelName(task.model)}</span>
        </>
      )}
    </span>
  );
}
