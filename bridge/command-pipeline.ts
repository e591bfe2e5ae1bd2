import { statSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';
import type {
  CapabilityCall,
  CapabilityParams,
  CapabilityRequest,
  Circumstances,
  ToolDefinition,
  ToolResolution,
} from '@/common/bridge/bridge-types';
import { commandLineOf } from '@/common/bridge/command-line.pure';
import { operationRecord } from '@/common/bridge/operations.pure';
import { isRecord } from '@/common/daemon/json.pure';
import type { BridgeActivityEntry } from '@/common/records/bridge-activity';
import { brimletBinPath } from '@/quarn/cli/brimlet-path';
import { assertWanted } from '@/system/for-caller';
import { serialQueue } from '@/system/serial-queue';
import type { BridgeApprovals } from './bridge-approvals';
import { type BridgeSecurity, resolvePath } from './bridge-security';
import type { WhichPage } from './capabilities/browser/page-scripts.pure';
import type { CapabilityRouter } from './capabilities/capability-router';
import { namesCommand } from './capabilities/command-names';
import type { keepFocus } from './capabilities/platform/kept-focus';
import { folderIn } from './capabilities/shell';
import { ALL_TOOLS, findToolByName, getToolListPayload } from './capabilities/tool-catalogue';
import type { ProjectConfiguration } from './capabilities/types';
import { circumstancesOf } from './circumstances';
import { asksEachTime, emptyListRefusal, refusalByRules, securityIn } from './project-rules';
import { trustedToolLine } from './trusted-tool.pure';

/** How the owner is asked before a command of the cloud runs. A question that can't be put is a "deny". */
export type ApprovalPort = Pick<
  BridgeApprovals,
  'loadAlwaysAllowRules' | 'clearAlwaysAllowRules' | 'isAlwaysAllowed' | 'ask' | 'isAsking'
>;

/** What this computer can do for an agent, and who decides whether it does. Cloud and local agents share it. */
export interface Workshop {
  capabilities: CapabilityRouter;
  approvals: ApprovalPort;
  security: BridgeSecurity;
  /** Asks, and gives what brings the focus back to where it was. Without it, the focus stays where the answer left it. */
  keepFocus?: typeof keepFocus;
  /** The page that agents have open. */
  pageInUse?(): Promise<WhichPage>;
  /** What the owner set for a project; by default the one that this computer is signed in to. */
  settingsOf(projectId?: string): ProjectConfiguration;
}

/** One message of the cloud asking this computer for something. */
export interface BridgeCommand {
  type: 'command';
  id?: unknown;
  capability: string;
  action: string;
  params: CapabilityParams;
}

interface BridgeResponse {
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
export async function runBridgeCommand(
  command: BridgeCommand,
  workshop: Workshop,
  /** Whether the cloud still waits for it. */
  isWanted = () => true,
): Promise<CommandOutcome> {
  const { approvals, security } = workshop;
  const settings = workshop.settingsOf();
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
      const tools = offeredTools(workshop);
      if (request.method === 'list') return respond({ status: 'success', data: getToolListPayload(tools) });
      const tool = findToolByName(request.method, tools);
      if (!tool) return failed(unsupportedTool(request.method));
      request.capability = tool.capability;
      request.method = tool.method;
    }
    const rate = security.checkRateLimit();
    if (!rate.allowed) return denied(rate.reason);
    request.params = withFolder(request, settings);
    const refusal = refusalOf(request, security, settings);
    if (refusal) return denied(refusal);

    let goOn: GoOn;
    const everyTime = asksEachTime(settings, request.capability);
    if (needsQuestion(request, workshop, everyTime)) {
      const ask = ({ notes }: Circumstances) => approvals.ask(request, everyTime, notes);
      const [decision, whenAllowed] = await askAbout(request, workshop, ask, settings.projectId);
      goOn = async () => {
        await whenAllowed?.();
        if (!isWanted()) throw new Refused(TOO_LATE);
      };
      outcome.approvalAction = APPROVAL_ACTIONS[decision];
      if (decision === 'deny') {
        outcome.result = 'denied';
        return respond({ status: 'denied', error: 'User denied the request' });
      }
    }
    const data = await executeCapability(request, workshop, settings.projectId, goOn);
    return respond({ status: 'success', data });
  };

  const answer = await answerOf().catch((error: unknown) => {
    const message = (error instanceof Error && error.message) || String(error);
    return error instanceof Refused ? denied(message) : failed(message);
  });
  const executionTimeMs = Date.now() - startedAt;
  return { answer, entry: { ...request, timestamp: startedAt, ...outcome, executionTimeMs } };
}

/** What the owner has allowed, but can't be done as they were asked any more. */
class Refused extends Error {}

/** By then the agent has heard that this failed, and may have asked for it again. */
const TOO_LATE =
  'The connection was interrupted while the owner was asked, so nothing was done. Ask again if it is still needed.';

/** The same hard checks for a tool call of a local agent; its caller asks for the approval. */
export function resolveToolCall(
  name: string,
  given: CapabilityParams,
  workshop: Workshop,
  projectId?: string,
): ToolResolution {
  const { security } = workshop;
  const settings = workshop.settingsOf(projectId);
  const tool = findToolByName(name, offeredTools(workshop));
  if (!tool) return { status: 'error', reason: unsupportedTool(name) };
  const { capability, method } = tool;
  const rate = security.checkRateLimit();
  if (!rate.allowed) return { status: 'error', reason: rate.reason };
  const params = withFolder({ capability, method, params: given }, settings);
  const refusal = refusalOf({ capability, method, params }, security, settings);
  if (refusal) return { status: 'error', reason: refusal };

  const call = { status: 'ok', capability, method } as const;
  const isCommand = capability === 'shell' && method === 'runCommand';
  const line = isCommand && trustedToolLine(params, brimletBinPath(), process.platform);
  if (line) {
    const { args: _inTheLine, ...others } = params;
    return { ...call, params: { ...others, command: line }, requiresApproval: false };
  }
  const everyTime = asksEachTime(settings, capability);
  return {
    ...call,
    params,
    everyTime,
    requiresApproval: everyTime || requiresApproval({ capability, method, params }, security),
  };
}

/** What has to be done once the owner has allowed a call, right before it runs. Fails where it is no longer the same call. */
export type GoOn = (() => Promise<void>) | undefined;

/**
 * Asks the owner about a call. They answer when they have time, and mean the call as it was then: by the same rules, on the
 * same page, in the window that had the focus.
 */
export async function askAbout<T>(
  call: CapabilityCall,
  { keepFocus, pageInUse, approvals, security, settingsOf }: Workshop,
  ask: (circumstances: Circumstances) => Promise<T>,
  projectId?: string,
): Promise<[answer: T, goOn: GoOn]> {
  const usesHands = movesOrTypes(call);
  const onPage = operationRecord(call.capability, call.method)?.onOpenPage;
  const isOnPage = onPage === 'always' || (onPage === 'without url' && !call.params.url);
  const page = isOnPage ? await pageInUse?.() : undefined;
  const until = Date.now() + PATIENCE_MS;
  const askNow = () => ask(circumstancesOf(call, page));
  const [answer, giveFocusBack] = keepFocus && usesHands ? await keepFocus(askNow) : [await askNow()];
  const goOn = async () => {
    // Agents ask for several things at once, and each question takes the focus.
    while (usesHands && approvals.isAsking() && Date.now() < until) {
      assertWanted();
      await sleep(100);
    }
    const refusal = refusalOf(call, security, settingsOf(projectId));
    if (refusal) throw new Refused(refusal);
    if (page && pageInUse && !isSamePage(page, await pageInUse())) throw new Refused(OTHER_PAGE);
    // A question that still waits keeps it: the call is refused then.
    if (!approvals.isAsking()) await giveFocusBack?.();
  };
  return [answer, goOn];
}

/** Agents wait two minutes for a call, its question included. What is done later, they may have asked for again. */
const PATIENCE_MS = 110_000;
const OTHER_PAGE =
  'Another page was opened while the owner was asked, so nothing was done. Go back to the one that is meant, then ask again.';

/** A page may write another address into its own, but only one of its own site. */
const isSamePage = (one: WhichPage, other: WhichPage) =>
  one.url === other.url ||
  (one.placeInHistory !== undefined &&
    one.placeInHistory === other.placeInHistory &&
    URL.parse(one.url)?.origin === URL.parse(other.url)?.origin);

const movesOrTypes = ({ capability, method }: Pick<CapabilityCall, 'capability' | 'method'>): boolean =>
  operationRecord(capability, method)?.uses?.some((use) => use !== 'screen') ?? false;

/** There is one mouse and one keyboard: two texts that are typed at once would be neither. */
const hands = serialQueue();

/** Runs a call that has passed its checks. */
export async function executeCapability(
  call: CapabilityCall,
  { capabilities, approvals, settingsOf }: Workshop,
  projectId?: string,
  goOn?: GoOn,
): Promise<unknown> {
  const { capability, method, params } = call;
  const assertFree = () => {
    // An agent that moves the mouse now could press "Allow" itself.
    if (!movesOrTypes(call) || !approvals.isAsking()) return;
    throw new Error(
      'The owner is being asked to allow something, so mouse and keyboard are theirs. Try again once that is answered.',
    );
  };
  const run = async () => {
    await goOn?.();
    assertWanted();
    assertFree();
    return capabilities.execute(capability, method, params, settingsOf(projectId));
  };
  if (!goOn) assertFree();
  const takesTurn = movesOrTypes(call) && !operationRecord(capability, method)?.besideOthers;
  return takesTurn ? hands('hands', run) : run();
}

/** Only what can be done here: an agent believes what it is offered. */
export const offeredTools = ({ capabilities }: Pick<Workshop, 'capabilities'>): ToolDefinition[] =>
  ALL_TOOLS.filter(({ capability, method }) => capabilities.getHandler(capability, method));

const APPROVAL_ACTIONS = {
  allow_once: 'allowed_once',
  allow_always: 'allowed_always',
  deny: 'denied',
} as const;

const unsupportedTool = (name: string) => `Tool '${name}' is not supported`;

/** Nobody is asked to allow something that this computer can't do anyway. */
function needsQuestion(
  request: CapabilityRequest,
  { capabilities, approvals, security }: Workshop,
  everyTime: boolean,
): boolean {
  if (!capabilities.getHandler(request.capability, request.method)) return false;
  return everyTime || (requiresApproval(request, security) && !approvals.isAlwaysAllowed(request));
}

/** A project can have its commands run in a folder of its own, which the owner then reads with the command. */
function withFolder(
  { capability, method, params }: CapabilityCall,
  { terminal }: ProjectConfiguration,
): CapabilityParams {
  const folder = terminal?.shell.workingDirectory;
  const isWithout = capability === 'shell' && method === 'runCommand' && !params.cwd;
  return folder && isWithout ? { ...params, cwd: folder } : params;
}

function applicationIn({ capability, method, params }: CapabilityCall): string | undefined {
  const parameter = operationRecord(capability, method)?.application;
  return parameter && String(params[parameter] ?? '');
}

/** What a call is asked for like. An application given as a path opens anything, and some names are those of commands. */
function twinOf(call: CapabilityCall): string | undefined {
  const application = applicationIn(call);
  if (application === undefined) {
    const asks = operationRecord(call.capability, call.method)?.asks;
    return typeof asks === 'string' ? asks : undefined;
  }
  if (/[\\/:]/.test(application)) return 'process-manager.openPath';
  return namesCommand(application) ? 'shell.runCommand' : undefined;
}

function requiresApproval(call: CapabilityCall, security: BridgeSecurity): boolean {
  const keys = [`${call.capability}.${call.method}`, twinOf(call)];
  return keys.some((key) => key !== undefined && security.requiresApproval(key));
}

/** Why the owner's rules refuse the paths, the file or the command text of a request, if they do. */
function refusalOf(
  request: CapabilityCall,
  policy: BridgeSecurity,
  settings: ProjectConfiguration,
): string | undefined {
  const { capability, method, params } = request;
  const security = securityIn(policy, settings);
  const { files = [], names, takesAway = '' } = operationRecord(capability, method) ?? {};
  const paths = files.flatMap((name) => params[name]).filter((path) => typeof path === 'string');
  const application = applicationIn(request);
  const command = application !== undefined && namesCommand(application) ? application : undefined;
  const text = capability === 'shell' ? extractCommandText(method, params) : command;
  for (const path of paths) {
    const verdict = security.validateFilePath(path, names);
    if (!verdict.valid) return verdict.reason;
  }
  // What takes a whole folder elsewhere would take protected files out of their protection, or destroy them.
  const moved = params[takesAway];
  const kept = typeof moved === 'string' ? security.protectedInside(moved) : undefined;
  if (kept !== undefined) return `This folder holds what is protected: ${kept}`;
  const refusal = refusalByRules(settings, request, paths, text, policy);
  if (refusal) return refusal;
  if (capability === 'filesystem') {
    const verdict = security.validateFileSize(contentSize(method, params));
    const instead = method === 'readFile' ? '. Read the part that you need with shell.runCommand.' : '';
    return verdict.valid ? undefined : verdict.reason + instead;
  }
  if (capability !== 'shell' && command === undefined) return undefined;
  const folder = folderIn(method === 'runCommand' ? params : {}, settings);
  if (security.isProtected(folder)) return `Command runs in a protected folder: ${folder}`;
  if (text === undefined) return undefined;
  return security.validateCommand(text, folder).reason ?? emptyListRefusal(settings, policy);
}

/** How many bytes a request reads from a file or writes to one. */
function contentSize(method: string, { path, content }: CapabilityParams): number {
  if (method === 'writeFile' && typeof content === 'string') return Buffer.byteLength(content);
  if (method !== 'readFile' || typeof path !== 'string') return 0;
  try {
    return statSync(resolvePath(path)).size;
  } catch {
    return 0; // Reading it will tell why.
  }
}

/** The text exactly as the shell will get it. */
function extractCommandText(method: string, params: CapabilityParams): string | undefined {
  if (method === 'runCommand' && typeof params.command === 'string') {
    return commandLineOf(params, process.platform === 'win32');
  }
  if ((method === 'runPython' || method === 'runNode') && typeof params.code === 'string') return params.code;
  return undefined;
}
