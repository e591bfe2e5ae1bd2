import type { ServerResponse } from 'node:http';
import { toDetectorId, toRoleAgent } from '@/common/agents/agent-ids.pure';
import type { AgentDetection } from '@/common/agents/detection';
import { offeredAgent } from '@/common/agents/tools';
import { isRecord } from '@/common/daemon/json.pure';
import { detectAgents } from '@/quarn/cli/agent-detector';
import { readAgentUsage, readAllAgentUsage } from '@/quarn/cli/agent-usage';
import { checkAgentHealth } from '@/quarn/daemon/agents/agent-health';
import { listAgentModels, modelListDiagnostic } from '@/quarn/daemon/agents/agent-models';
import { summarizeSpend } from '@/quarn/daemon/runs/spend-ledger';
import { relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';
import { refuseAgent } from './record-scope';

/**
 * The agent tools of this computer: how each stands with the account, how much of its plan is used, what
 * it has spent, which models it has and whether it works. Detection and the usage readers speak of
 * `claude`, the account of `claude_code`; an agent in a path may be named either way.
 */
export const handleLocalAgents: RouteHandler = async (request, response, context) => {
  const [family, agent, part, more] = context.segments;
  if (family !== 'local-agents') return false;
  const { method, query } = context;
  const force = query.get('refresh') === '1';
  /** Answers a read; any other method is refused. */
  const answer = async (read: () => Promise<unknown> | unknown) =>
    method === 'GET' ? sendData(response, await read()) : notAllowed(response);

  if (agent === undefined) await answer(() => localAgents(context));
  else if (agent === 'usage' && part === undefined) await answer(() => installedUsage(force));
  else if (agent === 'spend' && part === undefined) await answer(() => ({ spend: summarizeSpend() }));
  else if (more !== undefined || !isAgent(agent)) notFound(response);
  else if (!context.internal && (part === undefined || part === 'connect'))
    refuseAgent(response, 'choose the agents of this computer');
  else {
    const id = toDetectorId(agent);
    const path = ['local-agents', toRoleAgent(agent)];
    if (part === undefined) {
      if (method !== 'DELETE') notAllowed(response);
      else await relay(request, response, context, { path: upstreamPath(...path) });
    } else if (part === 'connect') {
      if (method !== 'POST') notAllowed(response);
      else await relay(request, response, context, { path: upstreamPath(...path, part) });
    } else if (part === 'usage') {
      await answer(() => readAgentUsage(id, { allowKeychain: query.get('keychain') === '1', force }));
    } else if (part === 'health') await answer(() => checkAgentHealth(id));
    else if (part === 'models') await answer(() => agentModels(id, force));
    else notFound(response);
  }
  return true;
};

/** Only known ids get through: an unknown one would otherwise stand for the default agent. */
const isAgent = (id: string) => offeredAgent(id) !== undefined;

const notFound = (response: ServerResponse) =>
  sendError(response, 'bad_request', 'There is nothing at this address of the local agents.', 404);
const notAllowed = (response: ServerResponse) =>
  sendError(response, 'bad_request', "This address of the local agents doesn't take that method.", 405);

async function installedUsage(force: boolean) {
  const installed = (await detectAgents()).filter((agent) => agent.installed);
  const ids = installed.map(({ id }) => id);
  return { usage: await readAllAgentUsage(ids, { force }) };
}

async function agentModels(id: string, force: boolean) {
  const models = await listAgentModels(id, { force });
  return { models, diagnostic: models ? null : modelListDiagnostic(id) };
}

/** Pages wait for this list. */
const REPORT_LIMIT_MS = 10_000;

/**
 * What is installed here, with what the account knows of it. The account hears of this computer first; it
 * takes the device from the credential, so none is named. Its refusal never hides what is installed.
 */
async function localAgents({ upstream }: RouteContext) {
  const detected = await detectAgents();
  const result = await upstream.call({
    path: '/local-agents/report',
    method: 'POST',
    body: {
      agents: detected.map(({ id, installed, authed, version }) => ({
        agentId: toRoleAgent(id),
        installed,
        authed: String(authed),
        version,
      })),
      devicePlatform: process.platform,
    },
    signal: AbortSignal.timeout(REPORT_LIMIT_MS),
  });
  if (!result.ok) {
    return {
      agents: detected.map((agent) => localAgentRow(agent)),
      hasConnectedAgent: false,
      defaultAgent: null,
      // Not knowing must never read as "nothing set up yet".
      needsOnboarding: false,
      registryUnavailable: true,
      registryError: { status: result.status, message: result.errorMessage },
    };
  }
  const registry = isRecord(result.data) ? result.data : {};
  const stored = Array.isArray(registry.agents) ? registry.agents.filter(isRecord) : [];
  const hasConnectedAgent = registry.hasConnectedAgent === true;
  return {
    agents: detected.map((agent) =>
      localAgentRow(
        agent,
        stored.find(({ agentId }) => agentId === toRoleAgent(agent.id)),
      ),
    ),
    hasConnectedAgent,
    defaultAgent: registry.defaultAgent ?? null,
    needsOnboarding: !hasConnectedAgent,
  };
}

function localAgentRow(
  { id, installed, authed, version }: AgentDetection,
  stored: Record<string, unknown> = {},
) {
  return {
    agentId: toRoleAgent(id),
    id,
    status: stored.status ?? 'detected',
    installed,
    authed,
    version: version ?? stored.version,
    // A tool whose sign-in can't be told is let run: it reports its own error.
    usable: installed && authed !== false,
    settings: stored.settings,
    connectedAt: stored.connectedAt,
  };
}
