import { agentTool } from './tools';

/**
 * A model choice is one text. "local:<agent>#<model>#<effort>" names an agent on this computer,
 * with an empty part for its own default; everything else is a model of the cloud.
 */
const LOCAL = 'local:';

export function localAgentModelValue(agentId: string, model?: string | null, effort?: string | null): string {
  return `${LOCAL}${agentId}#${model ?? ''}#${effort ?? ''}`;
}

export function isLocalAgentModel(modelId: string | null | undefined): boolean {
  return modelId?.startsWith(LOCAL) ?? false;
}

const localParts = (modelId: string) => modelId.slice(LOCAL.length).split('#');

/** The agent of a local choice; nothing for a cloud model. */
export function localAgentIdFromModel(modelId: string | null | undefined): string | undefined {
  return modelId && isLocalAgentModel(modelId) ? localParts(modelId)[0] || undefined : undefined;
}

export function localModelFromModel(modelId: string | null | undefined): string | undefined {
  return modelId && isLocalAgentModel(modelId) ? localParts(modelId)[1] || undefined : undefined;
}

export function localEffortFromModel(modelId: string | null | undefined): string | undefined {
  return modelId && isLocalAgentModel(modelId) ? localParts(modelId)[2] || undefined : undefined;
}

type ModelVendor = 'anthropic' | 'openai' | 'google';

/** The company behind a bare model id. Ids with a provider in front run anywhere and have none. */
function modelVendor(modelId: string | null | undefined): ModelVendor | undefined {
  const id = (modelId ?? '').trim().toLowerCase();
  if (/^gemini[-.]/.test(id)) return 'google';
  if (/^claude[-.]/.test(id) || /^(sonnet|opus|haiku|fable)$/.test(id)) return 'anthropic';
  if (/^(gpt|codex)[-.]/.test(id) || /^o[1-9]($|[-.])/.test(id)) return 'openai';
  return undefined;
}

/** `gemini` is no longer offered, but stored teams still name it. */
const agentVendor = (agentId: string): ModelVendor | undefined =>
  agentId === 'gemini' ? 'google' : agentTool(agentId)?.maker;

/** Whether the model certainly belongs to another vendor's tool. What isn't recognised never does. */
export function isForeignModel(modelId: string | null | undefined, agentId: string): boolean {
  const agent = agentVendor(agentId);
  const model = modelVendor(modelId);
  return agent !== undefined && model !== undefined && agent !== model;
}

const GATEWAYS = ['vercel/', 'openrouter/'];

/** The model id without the gateway through which it is reached. */
export function stripGatewayPrefix(modelId: string): string {
  const gateway = GATEWAYS.find((prefix) => modelId.startsWith(prefix));
  return gateway ? modelId.slice(gateway.length) : modelId;
}
