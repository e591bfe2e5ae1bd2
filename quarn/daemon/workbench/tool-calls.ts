import type { BridgeActivityEntry, CapabilityParams, ToolListing } from '@/common/bridge/bridge-types';
import { getHumanDescription } from '@/common/bridge/request-description.pure';
import { requestApproval } from '@/quarn/daemon/server/approvals';
import type { RouteRunContext, ToolEngine } from '@/quarn/daemon/server/types';
import { isCurated, mustPromptForApproval } from './curated-tools.pure';

/** The window that asks can scroll, so it shows a script whole unless that is a book. */
const SHOWN_CODE = 20_000;

export type ToolAnswer =
  | { ok: true; data: unknown }
  | { ok: false; because: 'refused' | 'shut' | 'not_allowed' | 'failed'; message: string };

/** What agents on this computer are offered. */
export const listTools = (engine: ToolEngine): ToolListing[] =>
  engine
    .getTools()
    .filter(({ capability, method }) => isCurated(capability, method))
    .map(({ capability: _, method: __, ...shown }) => shown);

/**
 * One call of an agent on this computer: the owner's rules first, then the owner, then the work. All of it stands in
 * the activity log. `gone` ends the question when the agent has stopped waiting for it.
 */
export async function callTool(
  engine: ToolEngine,
  name: string,
  given: CapabilityParams,
  run: RouteRunContext | undefined,
  gone: AbortSignal,
): Promise<ToolAnswer> {
  const timestamp = Date.now();
  const log = (entry: Omit<BridgeActivityEntry, 'timestamp' | 'caller' | 'executionTimeMs'>) =>
    engine.recordActivity({ ...entry, timestamp, caller: 'local', executionTimeMs: Date.now() - timestamp });

  const call = engine.resolveToolCall(name, given, run?.projectId);
  const shut = call.status === 'ok' && !isCurated(call.capability, call.method);
  if (call.status === 'error' || shut) {
    const message =
      call.status === 'error' ? call.reason : `Tool '${name}' isn't available to local agents yet.`;
    log({ capability: 'tool', method: name, params: given, result: 'denied', error: message });
    return { ok: false, because: shut ? 'shut' : 'refused', message };
  }

  const { capability, method, params } = call;
  const entry: Pick<BridgeActivityEntry, 'capability' | 'method' | 'params' | 'approvalAction'> = {
    capability,
    method,
    params,
  };
  if (call.everyTime || mustPromptForApproval(call.requiresApproval, run)) {
    const decision = await requestApproval(
      {
        action: `tool.${capability}.${method}`,
        summary: `An agent on this computer wants to do this.\n${getHumanDescription(call, SHOWN_CODE)}`,
        details: params,
      },
      undefined,
      gone,
    );
    entry.approvalAction = decision === 'allow' ? 'allowed_once' : 'denied';
    if (decision !== 'allow') {
      log({ ...entry, result: 'denied' });
      return { ok: false, because: 'not_allowed', message: 'Waiting for approval in Brimlet Code.' };
    }
  }
  try {
    const data = await engine.executeCapability(capability, method, params, run?.projectId);
    log({ ...entry, result: 'success' });
    return { ok: true, data };
  } catch (error) {
    const message = (error instanceof Error && error.message) || String(error);
    log({ ...entry, result: 'error', error: message });
    return { ok: false, because: 'failed', message };
  }
}
