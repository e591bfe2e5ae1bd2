import type {
  BridgeActivityEntry,
  CapabilityCall,
  CapabilityParams,
  ToolListing,
} from '@/common/bridge/bridge-types';
import {
  cutInside,
  getHumanDescription,
  SHOWN_IN_WINDOW,
  untoldParams,
} from '@/common/bridge/request-description.pure';
import { isCutInPreview } from '@/quarn/daemon/server/approval-rules.pure';
import { requestApproval } from '@/quarn/daemon/server/approvals';
import { redact } from '@/quarn/daemon/server/redact.pure';
import type { RouteRunContext, ToolEngine } from '@/quarn/daemon/server/types';
import { isCurated, mustPromptForApproval } from './curated-tools.pure';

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
  let focus: (() => Promise<void>) | undefined;
  if (call.everyTime || mustPromptForApproval(call.requiresApproval, run)) {
    const ask = () => requestApproval(questionAbout(call), undefined, gone);
    const [decision, giveBack] = await engine.askAbout(capability, method, ask);
    focus = giveBack;
    entry.approvalAction = decision === 'allow' ? 'allowed_once' : 'denied';
    if (decision !== 'allow') {
      log({ ...entry, result: 'denied' });
      return { ok: false, because: 'not_allowed', message: 'Waiting for approval in Brimlet Code.' };
    }
  }
  try {
    const data = await engine.executeCapability(capability, method, params, run?.projectId, focus);
    log({ ...entry, result: 'success' });
    return { ok: true, data };
  } catch (error) {
    const message = (error instanceof Error && error.message) || String(error);
    log({ ...entry, result: 'error', error: message });
    return { ok: false, because: 'failed', message };
  }
}

/** What the owner is asked about a call: its words, and every value that they leave out, the long ones below them. */
function questionAbout(call: CapabilityCall) {
  const { capability, method, params } = call;
  const beside = untoldParams(call);
  const below = Object.entries(beside).filter(([name, value]) => isCutInPreview(name, value));
  for (const [name] of below) delete beside[name];
  const words = getHumanDescription(call, SHOWN_IN_WINDOW, process.platform === 'win32');
  const texts = below.map(([name, text]) => `\n\n${name}:\n${cutInside(redact(String(text)))}`);
  return {
    action: `tool.${capability}.${method}`,
    summary: `An agent on this computer wants to do this.\n${words}${texts.join('')}`,
    details: params,
    preview: beside,
  } as const;
}
