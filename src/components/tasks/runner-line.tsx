/*
 * Draws one line of text and small marks for an agent, its model and its effort, any of which may
 * be missing. The parts that are known are joined so that no separator stands at an edge, and with
 * none known nothing is drawn.
 */
import { agentProductName } from '@/common/agents/agent-catalogue';
import { stripGatewayPrefix } from '@/common/agents/model-ids.pure';
import {
  getProviderImageFromGatewayModelId,
  getProviderSlugFromGatewayModelId,
  prettyModelName,
} from '@/common/agents/model-names.pure';
import { AgentMark } from '@/src/components/agents/agent-mark';
import { ProviderAvatar } from '@/src/components/agents/provider-avatar';
import { cn } from '@/src/components/kit';

/** What works, or worked: the agent, then its model and effort. */
export function RunnerLine({
  agentType,
  model,
  effort,
  planned = false,
  className,
}: {
  agentType?: string | null;
  model?: string | null;
  effort?: string | null;
  /** Nothing has run yet. */
  planned?: boolean;
  className?: string;
}) {
  if (!agentType && !model && !effort) return null;
  // There is no flag for gateway models: an id counts as one when stripping the gateway prefix
  // changes it. Only then is the provider's picture looked up.
  const isGateway = Boolean(model && stripGatewayPrefix(model) !== model);
  // Missing pieces are filtered out before joining, so an effort of "high" without a model gives
  // "high" and not " · high". The result is empty when both are missing, which also drops the dot
  // after the agent.
  const details = [model && prettyModelName(model), effort].filter(Boolean).join(' · ');
  return (
    <span
      title={planned ? 'Nothing has run yet — this is what it would run on' : undefined}
      className={cn(
        'inline-flex min-w-0 items-center gap-1 text-faint text-xs',
        planned && 'opacity-60',
        className,
      )}
    >
      {agentType ? (
        <>
          <AgentMark agent={agentType} size={12} />
          <span className="truncate">{agentProductName(agentType)}</span>
        </>
      ) : null}
      {agentType && details ? <span aria-hidden="true">·</span> : null}
      {isGateway && model ? (
        <ProviderAvatar
          src={getProviderImageFromGatewayModelId(model)}
          providerSlug={getProviderSlugFromGatewayModelId(model)}
          size={12}
        />
      ) : null}
      {details ? <span className="truncate">{details}</span> : null}
    </span>
  );
}
