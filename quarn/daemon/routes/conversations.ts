import { anyText, textOf } from '@/common/daemon/json.pure';
import {
  Conversation,
  ConversationMessage,
  type ConversationStep,
  StepPage,
} from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { AI_TASK_REF } from '@/common/steps/conversation-records';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { resolvePmRunOn } from '@/quarn/daemon/context/agent-config.pure';
import { mayBeElsewhere } from '@/quarn/daemon/planning/steps-elsewhere';
import * as activeConversation from '@/quarn/daemon/runs/active-conversation';
import { conversationHasActiveRun } from '@/quarn/daemon/runs/active-runs';
import { artifactsNow } from '@/quarn/daemon/runs/artifacts-now';
import { isOpenStatus } from '@/quarn/daemon/runs/run-sink';
import { readRunsElsewhere, runsElsewhere, type WorkingRun } from '@/quarn/daemon/runs/runs-elsewhere';
import { readFields } from '@/quarn/daemon/server/read-body';
import { ownProject } from '@/quarn/daemon/server/record-scope';
import { redactTexts } from '@/quarn/daemon/server/redact.pure';
import { pickQuery, relay, relayed, sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { listCommands, runAgentCommand, startTurn, stopTurn, turnStatus } from './conversation-turn';
import { teamOf } from './turn-team';

/** Conversations are kept by the cloud; what an agent does in them happens here. */
export const conversationRoutes = routes({
  'GET /conversations': listConversations,
  'POST /conversations': openConversation,
  'GET /conversations/:conversationId': relayed(),
  'PATCH /conversations/:conversationId': relayed(),
  'DELETE /conversations/:conversationId': relayed(),
  'GET /conversations/:conversationId/messages': relayed('limit', 'before', 'after'),
  // What is said here counts as the owner's word, and starts an agent as freely as they like.
  'POST /conversations/:conversationId/messages': {
    ownerOnly: 'write here',
    answer: (call) => relay(call, { body: redactTexts }),
  },
  'GET /conversations/:conversationId/steps': answerSteps,
  'POST /conversations/:conversationId/steps': relayed(),
  'GET /conversations/:conversationId/steps/:stepId': relayed(),
  'PATCH /conversations/:conversationId/steps/:stepId': relayed(),
  'GET /conversations/:conversationId/interactions': relayed('status'),
  'POST /conversations/:conversationId/interactions': relayed(),
  'PATCH /conversations/:conversationId/interactions/:interactionId': {
    ownerOnly: 'answer this question',
    answer: relayed(),
  },
  'GET /conversations/:conversationId/artifacts': (call) =>
    relay(call, { query: pickQuery(call.query, 'kind'), told: artifactsNow }),
  'POST /conversations/:conversationId/artifacts': relayed(),

  'POST /conversations/:conversationId/activate': activate,
  'GET /conversations/:conversationId/agent-commands': listCommands,
  'POST /conversations/:conversationId/agent-commands/run': {
    ownerOnly: 'change the agent here',
    answer: runAgentCommand,
  },
  'GET /conversations/:conversationId/turn': turnStatus,
  'POST /conversations/:conversationId/turn': { ownerOnly: 'write here', answer: startTurn },
  'POST /conversations/:conversationId/turn/stop': stopTurn,
});

const read = ({ upstream, conversationId }: Call<'conversationId'>) =>
  upstream.call({ path: upstreamPath('conversations', conversationId), reads: Conversation });

function listConversations(call: Call) {
  const query = pickQuery(call.query, 'project', 'scope', 'webAppId', 'status', 'limit', 'offset');
  return relay(call, { query: { project: ownProject(call), ...query } });
}

/** A new conversation belongs to the manager's agent of the project's team, whatever the caller thought. */
async function openConversation(call: Call): Promise<void> {
  const sent = await sentFields(call);
  const body: Record<string, unknown> = { projectId: ownProject(call), ...sent };
  const team = await teamOf(call.upstream, anyText(body.projectId));
  const agentType = resolvePmRunOn(team).agent ?? body.agentType;
  // One without a title can't be told from others: nobody looks for it where the answer got lost.
  const request = { path: '/conversations', body: { ...body, agentType }, changes: [] };
  relayUpstream(call.response, await call.upstream.call(request));
}

/** From now on, work that names no conversation shows up in this one. */
async function activate(call: Call<'POST /conversations/:conversationId/activate'>): Promise<void> {
  const { request, response, conversationId } = call;
  const named = textOf((await readFields(request)).projectId);
  const projectId = named ?? (await read(call)).data?.project_id ?? undefined;
  activeConversation.setActive(conversationId, projectId);
  sendData(response, { activated: true, conversationId });
}

async function answerSteps(call: Call<'GET /conversations/:conversationId/steps'>): Promise<void> {
  const { response, upstream, query, conversationId } = call;
  const path = upstreamPath('conversations', conversationId, 'steps');
  const asked = pickQuery(query, 'limit', 'before', 'after');
  const answer = await upstream.call({ path, query: asked, reads: StepPage });
  if (answer.ok) await settleOrphanSteps(upstream, conversationId, answer.data.data);
  relayUpstream(response, answer);
}

/** Without their result these have not happened: a question has no answer, a check has proved nothing. */
const NOTHING_WITHOUT_RESULT: ReadonlySet<unknown> = new Set(['local_ask', 'verify']);

/**
 * A daemon that died in the middle of a run leaves steps that look alive for ever. The first reader afterwards closes
 * them, in the cloud and in `steps`. "Completed", because what got lost is the record of their result, not their work.
 */
async function settleOrphanSteps(
  upstream: UpstreamLike,
  conversationId: string,
  steps: readonly ConversationStep[],
): Promise<void> {
  // The cloud itself closes the steps of its agents.
  let open = steps.filter(({ status, ref_type }) => isOpenStatus(status) && ref_type !== AI_TASK_REF);
  if (open.length === 0 || conversationHasActiveRun(conversationId)) return;
  const isIdle = async (runs: Promise<WorkingRun[]>) =>
    runs.then(
      (found) => !found.some((run) => run.conversationId === conversationId),
      () => false,
    );
  // Steps of a plan are also done by colleagues.
  for (const id of new Set(open.flatMap(({ subtask_id }) => subtask_id ?? []))) {
    if (await mayBeElsewhere(upstream, id)) open = open.filter(({ subtask_id }) => subtask_id !== id);
  }
  if (open.length === 0) return;
  // Known for a while, or begun a moment ago: a step that is closed under its agent's hands stays so.
  if (!(await isIdle(runsElsewhere.get(upstream, conversationId)))) return;
  if (!(await isIdle(readRunsElsewhere(upstream, [conversationId])))) return;
  if (await isAnotherPersons(upstream, conversationId)) return;
  for (const step of open) {
    const path = upstreamPath('conversations', conversationId, 'steps', step.id);
    const status = NOTHING_WITHOUT_RESULT.has(step.ref_type) ? 'cancelled' : 'completed';
    const settled = await upstream.call({
      path,
      method: 'PATCH',
      body: { status },
      changes: [{ kind: 'talk', of: { conversationId } }],
    });
    if (settled.ok) step.status = status;
  }
}

/** Somebody else has asked there last: only they are told whether their computer is still at it. */
async function isAnotherPersons(upstream: UpstreamLike, conversationId: string): Promise<boolean> {
  const path = upstreamPath('conversations', conversationId, 'messages');
  const { data = [] } = await upstream.call({
    path,
    query: { limit: 20 },
    reads: listOf(ConversationMessage),
  });
  const asker = data.findLast(({ role }) => role === 'user')?.user_id;
  return Boolean(asker) && asker !== upstream.account?.();
}
