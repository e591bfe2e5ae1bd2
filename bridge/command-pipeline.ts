import type {
  BridgeActivityEntry,
  CapabilityParams,
  CapabilityRequest,
  ToolResolution,
} from '@/common/bridge/bridge-types';
import { isRecord } from '@/common/daemon/json.pure';
import { redact, redactValue } from '@/quarn/daemon/server/redact.pure';
import type { BridgeSecurity } from './bridge-security';
import type { CapabilityPort } from './capability-port';

/** One message of the cloud asking this computer for something. */
export interface BridgeCommand {
  type: 'command';
  id?: unknown;
  capability: string;
  action: string;
  params: CapabilityParams;
}

export interface BridgeResponse {
  id?: unknown;
  type: 'response';
  status: 'success' | 'error' | 'denied';
  data?: unknown;
  error?: string;
}

export interface CommandOutcome {
  /** The response as it goes over the wire. */
  answer: string;
  entry: BridgeActivityEntry;
}

/** Reads a message: a command, `undefined` for anything else that is JSON. Throws on text that is not. */
export function readCommand(text: string): BridgeCommand | undefined {
  const message: unknown = JSON.parse(text);
  if (!isRecord(message) || message.type !== 'command') return undefined;
  return {
    type: 'command',
    id: message.id,
    capability: typeof message.capability === 'string' ? message.capability : '',
    action: typeof message.action === 'string' ? message.action : '',
    params: isRecord(message.params) ? message.params : {},
  };
}

/**
 * Takes one command through its checks and runs it. The order is fixed: tool name, rate, paths, command
 * text, the user's approval. Every command ends in exactly one answer, whatever fails.
 */
export async function runCommand(
  command: BridgeCommand,
  capabilities: CapabilityPort,
  security: BridgeSecurity,
): Promise<CommandOutcome> {
  const startedAt = Date.now();
  const request: CapabilityRequest = {
    id: command.id,
    capability: command.capability,
    method: command.action,
    params: command.params,
  };
  const outcome: Pick<BridgeActivityEntry, 'result' | 'error' | 'approvalAction'> = { result: 'success' };

  const respond = (response: Pick<BridgeResponse, 'status' | 'data' | 'error'>) =>
    JSON.stringify({ id: request.id, type: 'response', ...response } satisfies BridgeResponse);
  const denied = (error: string) => {
    outcome.result = 'denied';
    outcome.error = error;
    return respond({ status: 'denied', error });
  };
  const failed = (error: string) => {
    outcome.result = 'error';
    outcome.error = error;
    return respond({ status: 'error', error });
  };

  const answerOf = async (): Promise<string> => {
    if (request.capability === 'tool') {
      if (request.method === 'list') return respond({ status: 'success', data: toolList(capabilities) });
      const tool = capabilities.findTool(request.method);
      if (!tool) return failed(unsupportedTool(request.method));
      request.capability = tool.capability;
      request.method = tool.method;
    }
    const rate = security.checkRateLimit();
    if (!rate.allowed) return denied(rate.reason);
    const refusal = refusalOf(request, security);
    if (refusal) return denied(refusal);

    if (needsQuestion(request, capabilities, security)) {
      const decision = await capabilities.approvals.requestApproval(request);
      outcome.approvalAction = APPROVAL_ACTIONS[decision];
      if (decision === 'deny') {
        outcome.result = 'denied';
        return respond({ status: 'denied', error: 'User denied the request' });
      }
    }
    const data = await capabilities.execute(request.capability, request.method, request.params);
    return respond({ status: 'success', data });
  };

  const answer = await answerOf().catch((error: unknown) =>
    failed((error instanceof Error && error.message) || String(error)),
  );
  const { id, capability, method } = request;
  const executionTimeMs = Date.now() - startedAt;
  // The entry is kept on disk and shown on pages, so credentials stay out of it.
  const params = redactValue(request.params) as CapabilityParams;
  if (outcome.error !== undefined) outcome.error = redact(outcome.error);
  return {
    answer,
    entry: { id, timestamp: startedAt, capability, method, params, ...outcome, executionTimeMs },
  };
}

/** The same hard checks for a tool call of a local agent; its caller asks for the approval. */
export function resolveToolCall(
  name: string,
  params: CapabilityParams,
  capabilities: CapabilityPort,
  security: BridgeSecurity,
): ToolResolution {
  const tool = capabilities.findTool(name);
  if (!tool) return { status: 'error', reason: unsupportedTool(name) };
  const { capability, method } = tool;
  const rate = security.checkRateLimit();
  if (!rate.allowed) return { status: 'error', reason: rate.reason };
  const refusal = refusalOf({ capability, method, params }, security);
  if (refusal) return { status: 'error', reason: refusal };
  return {
    status: 'ok',
    capability,
    method,
    requiresApproval: security.requiresApproval(capability, method),
  };
}

const APPROVAL_ACTIONS = {
  allow_once: 'allowed_once',
  allow_always: 'allowed_always',
  deny: 'denied',
} as const;

const unsupportedTool = (name: string) => `Tool '${name}' is not supported`;

const toolList = ({ tools }: CapabilityPort) =>
  tools.map(({ name, description, category, parameters }) => ({ name, description, category, parameters }));

/** Nobody is asked to allow something that this computer can't do anyway. */
function needsQuestion(
  request: CapabilityRequest,
  capabilities: CapabilityPort,
  security: BridgeSecurity,
): boolean {
  const { capability, method } = request;
  return (
    security.requiresApproval(capability, method) &&
    capabilities.has(capability, method) &&
    !capabilities.approvals.isAlwaysAllowed(request)
  );
}

/** Why the policy refuses the paths or the command text of a request, if it does. */
function refusalOf(request: Omit<CapabilityRequest, 'id'>, security: BridgeSecurity): string | undefined {
  const { capability, method, params } = request;
  if (capability === 'filesystem') {
    for (const path of extractFilePaths(method, params)) {
      const verdict = security.validateFilePath(path);
      if (!verdict.valid) return verdict.reason;
    }
  }
  if (capability === 'shell') {
    const text = extractCommandText(method, params);
    return text === undefined ? undefined : security.validateCommand(text).reason;
  }
  return undefined;
}

function extractFilePaths(method: string, params: CapabilityParams): string[] {
  const paths = method === 'moveFile' ? [params.source, params.destination] : [params.path];
  return paths.filter((path) => typeof path === 'string');
}

/** The text exactly as the shell will get it. */
function extractCommandText(method: string, params: CapabilityParams): string | undefined {
  if (method === 'runCommand' && typeof params.command === 'string') {
    return [params.command, ...(Array.isArray(params.args) ? params.args : [])].join(' ');
  }
  if ((method === 'runPython' || method === 'runNode') && typeof params.code === 'string') return params.code;
  return undefined;
}
