import { Conversation } from '@/common/records/conversation';
import type { WorkItemRow } from '@/common/records/work-item';
import { resolveProjectWorkspace } from '@/quarn/daemon/apps/resolve-app';
import { whyRefused } from '@/quarn/daemon/cloud/upstream';
import { fetchBusinessContext, fetchConnectedApps } from '@/quarn/daemon/context/business-context';
import { updateWorkItem } from '@/quarn/daemon/memory/work-items-store';
import * as conversationCapture from '@/quarn/daemon/runs/conversation-capture';
import { runStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { Call } from '@/quarn/daemon/server/types';
import { teamOf, whoTakes } from './turn-team';

const MAX_LABEL = 120;

/**
 * Hands a card of the board to an agent, in a conversation of its own. Nobody need be looking: the run's origin says so,
 * and whatever needs approval then waits for the owner, however free the run is otherwise.
 */
export async function dispatchWorkItem(
  call: Call<'POST /projects/:projectId/work-items/:cardId/dispatch'>,
  card: WorkItemRow,
  autonomy: string | undefined,
): Promise<void> {
  const { response, upstream } = call;
  const { id: workItemId, projectId, title, description, delegateAgentType } = card;
  const cwd = await resolveProjectWorkspace(call, projectId);
  if (!cwd) {
    throw new Refusal('No local folder is linked for this project — link one before dispatching an agent.');
  }
  const [team, businessContext, connectedApps] = await Promise.all([
    teamOf(upstream, projectId),
    fetchBusinessContext(upstream, projectId),
    fetchConnectedApps(upstream, projectId),
  ]);
  const who = await whoTakes(team, { agentType: delegateAgentType });
  // Nobody watches this run: one that can't begin would leave the card in progress for ever.
  if (!who.ok) throw new Refusal(who.message);

  const scopeLabel = title.slice(0, MAX_LABEL);
  const metadata = { workItemId };
  const body = { projectId, scopeType: 'project', scopeLabel, agentType: who.runner.agentType, metadata };
  const opened = await upstream.call({
    path: '/conversations',
    method: 'POST',
    body,
    changes: [{ kind: 'conversations', of: { projectId } }],
    reads: Conversation,
  });
  if (!opened.ok) {
    const message = whyRefused(opened, 'Could not start a run for this work item.');
    return sendError(response, opened.errorCode, message, opened.status || 502);
  }
  const conversationId = opened.data.id;

  const prompt = `Work item: ${title}${description ? `\n\n${description}` : ''}`;
  const refusal = await conversationCapture.takeFromOwner(call.daemon.outbox, conversationId, prompt);
  if (refusal) throw new Refusal(refusal);
  // Before the turn: if it can't be noted, nothing runs that nobody knows of.
  await updateWorkItem(upstream, workItemId, { status: 'in-progress' });
  void runStructuredTurn(call.daemon, {
    ...who.runner,
    roles: team.roles,
    conversationId,
    prompt,
    projectId,
    cwd,
    autonomy,
    businessContext,
    connectedApps,
    stepTitle: title,
    origin: 'board-dispatch',
  });
  sendData(response, { started: true, conversationId, workItemId }, 202);
}
