import type {
  CapabilityCall,
  CapabilityParams,
  Circumstances,
  ToolListing,
} from '@/common/bridge/bridge-types';
import {
  cutInside,
  getHumanDescription,
  SHOWN_IN_WINDOW,
  untoldParams,
} from '@/common/bridge/request-description.pure';
import { isCutInPreview } from '@/quarn/daemon/server/approval-rules.pure';
import type { Approvals } from '@/quarn/daemon/server/approvals';
import { redact } from '@/quarn/daemon/server/redact.pure';
import type { RouteRunContext, ToolEngine } from '@/quarn/daemon/server/types';
import { workFor } from '@/system/for-caller';
import { isCurated, mustPromptForApproval } from './curated-tools.pure';

/** Who wants something done, and who does and allows it. */
interface ToolCaller {
  engine: ToolEngine;
  approvals: Approvals;
  run?: RouteRunContext;
  /** Ends the question, or the work, when the agent has stopped waiting for it. */
  gone: AbortSignal;
}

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
 * One call of an agent on this computer: the owner's rules first, then the owner, then the work. The activity log is not for
 * it: that one keeps what came from the cloud, and no local agent could push that out of it.
 */
export async function callTool(
  { engine, approvals, run, gone }: ToolCaller,
  name: string,
  given: CapabilityParams,
): Promise<ToolAnswer> {
  const call = engine.resolveToolCall(name, given, run?.projectId);
  const shut = call.status === 'ok' && !isCurated(call.capability, call.method);
  if (call.status === 'error' || shut) {
    const message =
      call.status === 'error' ? call.reason : `Tool '${name}' isn't available to local agents yet.`;
    return { ok: false, because: shut ? 'shut' : 'refused', message };
  }

  const { capability, method, params } = call;
  let goOn: (() => Promise<void>) | undefined;
  if (call.everyTime || mustPromptForApproval(call.requiresApproval, run)) {
    const ask = (circumstances: Circumstances) =>
      approvals.requestApproval(questionAbout(call, circumstances), undefined, gone);
    const [decision, whenAllowed] = await engine.askAbout(call, ask, run?.projectId);
    goOn = whenAllowed;
    if (decision !== 'allow')
      return { ok: false, because: 'not_allowed', message: 'Waiting for approval in Brimlet Code.' };
  }
  try {
    const work = () => engine.executeCapability(capability, method, params, run?.projectId, goOn);
    return { ok: true, data: await workFor(gone, work) };
  } catch (error) {
    const message = (error instanceof Error && error.message) || String(error);
    return { ok: false, because: 'failed', message };
  }
}

/** What the owner is asked about a call: its words, and every value that they leave out, the long ones below them. */
function questionAbout(call: CapabilityCall, { notes, isFinal }: Circumstances) {
  const { capability, method, params } = call;
  const beside = untoldParams(call);
  const below = Object.entries(beside).filter(([name, value]) => isCutInPreview(name, value));
  for (const [name] of below) delete beside[name];
  const words = getHumanDescription(call, SHOWN_IN_WINDOW, process.platform === 'win32');
  const texts = below.map(([name, text]) => `\n\n${name}:\n${cutInside(redact(String(text)))}`);
  return {
    action: `tool.${capability}.${method}`,
    summary: `An agent on this computer wants to do this.\n${[words, ...notes].join('\n\n')}${texts.join('')}`,
    ...(isFinal && { reversible: false }),
    details: params,
    preview: beside,
  } as const;
}
