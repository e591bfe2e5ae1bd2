import { existsSync } from 'node:fs';
import { appendFileMentions } from '@/common/mentions/file-mentions.pure';
import { Conversation } from '@/common/records/conversation';
import { anyRecord, listOf } from '@/common/records/schema';
import type { AttachmentRow, WorkItemRow } from '@/common/records/work-item';
import { beginningOf, inOneLine } from '@/common/text/text-clamp.pure';
import { resolveProjectWorkspace } from '@/quarn/daemon/apps/resolve-app';
import { readList } from '@/quarn/daemon/cloud/lists';
import { CloudRefusal, type UpstreamLike, upstreamUntil, whyRefused } from '@/quarn/daemon/cloud/upstream';
import { fetchBusinessContext, fetchConnectedApps } from '@/quarn/daemon/context/business-context';
import { listAttachments, updateWorkItem } from '@/quarn/daemon/memory/work-items-store';
import { conversationHasActiveRun } from '@/quarn/daemon/runs/active-runs';
import { artifactsNow } from '@/quarn/daemon/runs/artifacts-now';
import * as conversationCapture from '@/quarn/daemon/runs/conversation-capture';
import { readRunsElsewhere } from '@/quarn/daemon/runs/runs-elsewhere';
import { runStructuredTurn } from '@/quarn/daemon/runs/structured-turn';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, sendError } from '@/quarn/daemon/server/respond';
import type { Call } from '@/quarn/daemon/server/types';
import { goesOnFrom, readTalk } from './conversation-turn';
import { teamOf, whoTakes } from './turn-team';

const MAX_LABEL = 120;
const CLOUD_LIMIT_MS = 120_000;
/** What the cloud gives whoever names no limit. */
const USUAL = 50;

/**
 * Hands a card of the board to an agent, in a conversation of its own. Nobody need be looking: the run's origin says so,
 * and whatever needs approval then waits for the owner, however free the run is otherwise.
 */
export async function dispatchWorkItem(
  call: Call<'POST /projects/:projectId/work-items/:cardId/dispatch'>,
  card: WorkItemRow,
  autonomy: string | undefined,
): Promise<void> {
  const { response } = call;
  // Whoever hands out the same card waits for the end of this.
  const upstream = upstreamUntil(AbortSignal.timeout(CLOUD_LIMIT_MS), call.upstream);
  const { id: workItemId, projectId, title, description, delegateAgentType } = card;
  const cwd = await resolveProjectWorkspace(call, projectId);
  if (!cwd) {
    throw new Refusal('No local folder is linked for this project — link one before dispatching an agent.');
  }
  const [team, businessContext, connectedApps, before, elsewhere, attached] = await Promise.all([
    teamOf(upstream, projectId),
    fetchBusinessContext(upstream, projectId),
    fetchConnectedApps(upstream, projectId),
    talksAbout(upstream, card),
    readRunsElsewhere(upstream),
    listAttachments(call.daemon, workItemId),
  ]);
  if (before.some(({ id }) => conversationHasActiveRun(id)))
    throw new Refusal('An agent is working on this card already.', 409);
  if (elsewhere.some(({ conversationId }) => before.some(({ id }) => id === conversationId)))
    throw new Refusal('An agent is working on this card already, on another computer.', 409);
  const who = await whoTakes(team, { agentType: delegateAgentType });
  // Nobody watches this run: one that can't begin would leave the card in progress for ever.
  if (!who.ok) throw new Refusal(who.message);

  // What was begun and not finished is gone on with, and not done twice.
  const last = card.status === 'in-progress' ? before[0] : undefined;
  const goesOn = last && { isAgain: true, ...goesOnFrom(await readTalk(upstream, last.id), who.runner) };

  const scopeLabel = beginningOf(title, MAX_LABEL);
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
    ...goesOn,
    roles: team.roles,
    conversationId,
    prompt: withFiles(prompt, attached),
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

/** What was attached on another computer lies only there; an agent that knows of it asks, and doesn't make it up. */
function withFiles(prompt: string, attached: readonly AttachmentRow[]): string {
  const isHere = ({ storagePath }: AttachmentRow) => existsSync(storagePath);
  const files = attached
    .filter(isHere)
    .map(({ storagePath, fileName }) => ({ type: 'file', value: storagePath, note: fileName }));
  const missing = attached.filter((file) => !isHere(file)).map(({ fileName }) => `- ${inOneLine(fileName)}`);
  const told = missing.length > 0 ? ['', 'Attached, but not on this computer:', ...missing] : [];
  return appendFileMentions([prompt, ...told].join('\n'), files);
}

/**
 * The conversations in which agents were at work on the card, the newest first. Where they can't be read, nobody may take it
 * that there are none: a second agent would begin, or the card would go and its agents stay.
 */
export async function talksAbout(
  upstream: UpstreamLike,
  { id, projectId }: WorkItemRow,
): Promise<Conversation[]> {
  const request = {
    path: '/conversations',
    query: { project: projectId, scope: 'project' },
    reads: Conversation,
  };
  const keeps = ({ metadata }: Conversation) => metadata?.workItemId === id;
  const found = await readList(upstream, request, { keeps, usual: USUAL });
  if (!found.ok) throw new CloudRefusal(found, 'Who works on this card can’t be read. Try again.');
  return found.data.items.sort((a, b) => b.created_at.localeCompare(a.created_at));
}

/** What came of the card in all of them. */
export async function madeFor(upstream: UpstreamLike, card: WorkItemRow): Promise<unknown> {
  const lists = (await talksAbout(upstream, card)).map(async ({ id }) => {
    const path = upstreamPath('conversations', id, 'artifacts');
    const made = await upstream.call({ path, reads: listOf(anyRecord()) });
    if (!made.ok) throw new CloudRefusal(made, 'What was made for this card can’t be read. Try again.');
    return made.data;
  });
  return artifactsNow((await Promise.all(lists)).flat());
}
