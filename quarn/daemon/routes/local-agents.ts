import { toDetectorId, toRoleAgent } from '@/common/agents/agent-ids.pure';
import type { AgentDetection, LocalAgent, LocalAgents } from '@/common/agents/detection';
import { offeredAgent } from '@/common/agents/tools';
import {
  anything,
  flag,
  listIn,
  optionalText,
  orNull,
  type Read,
  record,
  shaped,
  text,
  textOr,
} from '@/common/records/schema';
import { detectAgents } from '@/quarn/cli/agent-detector';
import { readAgentUsage, readAllAgentUsage } from '@/quarn/cli/agent-usage';
import { checkAgentHealth } from '@/quarn/daemon/agents/agent-health';
import { listAgentModels } from '@/quarn/daemon/agents/agent-models';
import { summarizeSpend } from '@/quarn/daemon/runs/spend-ledger';
import { relay, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, refuseAgent, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/**
 * The agent tools of this computer: how each stands with the account, how much of its plan is used, what
 * it has spent, which models it has and whether it works. Detection and the usage readers speak of
 * `claude`, the account of `claude_code`; an agent in a path may be named either way.
 */
const answers = routes({
  'GET /local-agents': async (call) => sendData(call.response, await localAgents(call)),
  'GET /local-agents/usage': async (call) => sendData(call.response, await installedUsage(isForced(call))),
  'GET /local-agents/spend': ({ response }) => sendData(response, { spend: summarizeSpend() }),
  'DELETE /local-agents/:agent': (call) => choose(call, accountPath(call)),
  'POST /local-agents/:agent/connect': (call) => choose(call, `${accountPath(call)}/connect`),
  async 'GET /local-agents/:agent/usage'(call) {
    // The system shows a dialog for it, which only the owner may bring up.
    const allowKeychain = call.internal && call.query.get('keychain') === '1';
    const options = { allowKeychain, force: isForced(call) };
    sendData(call.response, await readAgentUsage(toDetectorId(agentIn(call)), options));
  },
  async 'GET /local-agents/:agent/health'(call) {
    const untried = call.query.get('untried') === '1';
    sendData(call.response, await checkAgentHealth(call.upstream, toDetectorId(agentIn(call)), { untried }));
  },
  async 'GET /local-agents/:agent/models'(call) {
    const { response, upstream } = call;
    sendData(
      response,
      await listAgentModels(upstream, toDetectorId(agentIn(call)), { force: isForced(call) }),
    );
  },
});

/** Whoever asks for something else is told whether the address or the method is wrong. */
export const localAgentRoutes = {
  ...answers,
  ...Object.fromEntries(
    Object.entries(answers).map(([line, route]) => [
      line.replace(/^\w+/, '*'),
      { ...route, answer: refuseMethod },
    ]),
  ),
  '* /local-agents/*': { answer: refuseAddress },
};

/** Only the owner does: what an agent tool may do for the account goes with it. */
const choose = (call: Call<'agent'>, path: string) =>
  call.internal ? relay(call, { path }) : refuseAgent(call.response, 'choose the agents of this computer');

const isForced = ({ query }: Call) => query.get('refresh') === '1';
const accountPath = (call: Call<'agent'>) => upstreamPath('local-agents', toRoleAgent(agentIn(call)));

/** Only known ids get through: an unknown one would otherwise stand for the default agent. */
function agentIn({ agent }: Pick<Call<'agent'>, 'agent'>): string {
  return offeredAgent(agent) ? agent : refuseAddress();
}

function refuseAddress(): never {
  throw new Refusal('There is nothing at this address of the local agents.', 404);
}
function refuseMethod(call: Partial<Call<'agent'>>): never {
  if (call.agent !== undefined) agentIn({ agent: call.agent });
  throw new Refusal("This address of the local agents doesn't take that method.", 405);
}

async function installedUsage(force: boolean) {
  const installed = (await detectAgents()).filter((agent) => agent.installed);
  const ids = installed.map(({ id }) => id);
  return { usage: await readAllAgentUsage(ids, { force }) };
}

/** What the account knows of the agent tools that this computer told it of. */
const Registry = record({
  agents: listIn(
    record({
      agentId: textOr(''),
      status: optionalText(),
      version: optionalText(),
      settings: anything(),
      connectedAt: optionalText(),
    }),
  ),
  hasConnectedAgent: flag(),
  defaultAgent: text(),
});
type Registered = Read<typeof Registry>['agents'][0];

/** An account that says nothing has taken the report, and has no agents yet. */
const Answer = shaped(
  orNull(Registry),
  (registry) => registry ?? { agents: [], hasConnectedAgent: false, defaultAgent: null },
);

/** Pages wait for this list. */
const REPORT_LIMIT_MS = 10_000;

/**
 * What is installed here, with what the account knows of it. The account hears of this computer first; it
 * takes the device from the credential, so none is named. Its refusal never hides what is installed.
 */
async function localAgents({ upstream }: Call): Promise<LocalAgents> {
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
    changes: [],
    signal: AbortSignal.timeout(REPORT_LIMIT_MS),
    reads: Answer,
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
  const { agents: stored, hasConnectedAgent, defaultAgent } = result.data;
  return {
    agents: detected.map((agent) =>
      localAgentRow(
        agent,
        stored.find(({ agentId }) => agentId === toRoleAgent(agent.id)),
      ),
    ),
    hasConnectedAgent,
    defaultAgent,
    needsOnboarding: !hasConnectedAgent,
  };
}

function localAgentRow({ id, installed, authed, version }: AgentDetection, stored?: Registered): LocalAgent {
  return {
    agentId: toRoleAgent(id),
    id,
    status: stored?.status ?? 'detected',
    installed,
    authed,
    version: version ?? stored?.version,
    // A tool whose sign-in can't be told is let run: it reports its own error.
    usable: installed && authed !== false,
    settings: stored?.settings,
    connectedAt: stored?.connectedAt,
  };
}
