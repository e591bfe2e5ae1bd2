import { allowsCli } from '@/common/agents/role-capabilities';
import { anyText, isRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { appendFileMentions } from '@/common/mentions/file-mentions.pure';
import { parseQuarnAppMentionValue } from '@/common/mentions/mention-tokens.pure';
import { Conversation, ConversationMessage } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { withoutPlanningRules } from '@/common/tasks/planning-request.pure';
import { inOneLine } from '@/common/text/text-clamp.pure';
import { agentCommands } from '@/quarn/daemon/agents/agent-adapters';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { ensureAgentDocsWithContext } from '@/quarn/daemon/context/agent-docs';
import { fetchBusinessContext, fetchConnectedApps } from '@/quarn/daemon/context/business-context';
import { startFiledPlans, stopRunsEverywhere } from '@/quarn/daemon/planning/project-task-runner';
import * as activeConversation from '@/quarn/daemon/runs/active-conversation';
import { listActiveRuns } from '@/quarn/daemon/runs/active-runs';
import { readAnswers, talkInOrder } from '@/quarn/daemon/runs/answered-questions';
import * as conversationCapture from '@/quarn/daemon/runs/conversation-capture';
import { formatProjectChannelHistory, type Said } from '@/quarn/daemon/runs/project-channel-turn';
import { conversationSessionKey } from '@/quarn/daemon/runs/run-identity.pure';
import { runsKnownElsewhere, type WorkingRun } from '@/quarn/daemon/runs/runs-elsewhere';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import { sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import type { Call } from '@/quarn/daemon/server/types';
import { appendWorkspaces, foldersMentioned } from './turn-folders';
import {
  existingFolder,
  folderForTurn,
  refuseTurn,
  startTurnUnder,
  stopTurnUnder,
  type TurnFields,
} from './turn-start';
import { teamOf, whoTakes } from './turn-team';

/**
 * The owner writes, an agent on this computer answers. The call that starts a turn ends as soon as the turn runs; its
 * outcome, good or bad, is told in the conversation.
 */

/** Its sessions were kept first, when there was no other agent. */
const FIRST_AGENT = 'claude_code';

type Starting = Call<'POST /conversations/:conversationId/turn'>;

export const startTurn = (call: Starting) =>
  startTurnUnder(call.conversationId, call, (body) => prepare(call, body));

/** What needs the cloud is asked side by side; the agent waits for the slowest answer, not for their sum. */
async function prepare(call: Starting, body: TurnFields<Starting>): Promise<RunTurnOpts | undefined> {
  const { response, upstream, conversationId } = call;
  const prompt = textOf(body.prompt);
  if (!prompt?.trim()) return refuseTurn(response, 'empty_prompt');
  const agentRole = textOf(body.agentRole);
  const webAppId = textOf(body.webAppId);

  const reading = readConversation(upstream, conversationId);
  const projectId = textOf(body.projectId) ?? textOf((await reading)?.project_id);
  const [said, team, businessContext, connectedApps, folder] = await Promise.all([
    readTalk(upstream, conversationId, reading),
    teamOf(upstream, projectId),
    fetchBusinessContext(upstream, projectId),
    fetchConnectedApps(upstream, projectId),
    folderForTurn(call, { cwd: textOf(body.cwd), webAppId, projectId }),
  ]);

  const { conversation } = said;
  const who = await whoTakes(team, {
    role: agentRole,
    agentType: textOf(body.agentType),
    // The one chosen in the agent's menu holds until a message names another. An empty text names the tool's own default.
    model: anyText(body.model) ?? textOf(conversation?.metadata?.model),
    effort: anyText(body.effort),
    before: textOf(conversation?.agent_type),
  });
  if (!who.ok) return refuseTurn(response, 'agent_not_available', who.message);
  const cwd = existingFolder(folder);
  const { appName, appType, framework } =
    webAppId && projectId
      ? await ensureAgentDocsWithContext(upstream, { projectId, webAppId, localPath: cwd })
      : {};

  const isElsewhere = Boolean(webAppId && conversation?.web_app_id && conversation.web_app_id !== webAppId);
  // The thread shows the request before anything the agent says to it.
  const mentions: unknown[] | undefined =
    Array.isArray(body.mentions) && body.mentions.length > 0 ? body.mentions : undefined;
  activeConversation.setActive(conversationId, projectId);
  const refusal = await conversationCapture.takeFromOwner(
    call.daemon.outbox,
    conversationId,
    prompt,
    mentions,
  );
  if (refusal) throw new Refusal(refusal);
  const otherFolders = await foldersMentioned(call, { projectId, cwd, mentions });
  const attached = mentions?.filter(
    (mention) => !otherFolders.some(({ folder }) => folder === recordOf(mention).value),
  );
  const taskId = textOf(body.projectTaskId);
  return {
    ...who.runner,
    roles: team.roles,
    conversationId,
    prompt: appendWorkspaces(
      appendFileMentions(appendAppMentions(prompt, mentions, agentRole), attached),
      otherFolders,
    ),
    projectId,
    projectTaskId: taskId,
    webAppId,
    appName,
    appType,
    framework,
    cwd,
    otherFolders,
    autonomy: textOf(body.autonomy),
    verify: body.verify !== false,
    ...(isElsewhere && { keepsSession: false }),
    ...goesOnFrom(said, { ...who.runner, keepsSession: !isElsewhere }, textOf(body.resumeSessionId)),
    businessContext,
    connectedApps,
    onFinished(end) {
      if (taskId && !agentRole) return startFiledPlans(call.daemon, end, textOf(body.planStarts), cwd);
    },
  };
}

async function readConversation(upstream: UpstreamLike, id: string): Promise<Conversation | undefined> {
  const path = upstreamPath('conversations', id);
  return (await upstream.call({ path, reads: Conversation })).data;
}

/** What an agent can go on from. */
interface Talk {
  conversation: Conversation | undefined;
  /** The latest messages and answers, as those of a channel are told. */
  messages: Said[];
}

export async function readTalk(
  upstream: UpstreamLike,
  id: string,
  reading = readConversation(upstream, id),
): Promise<Talk> {
  const path = upstreamPath('conversations', id, 'messages');
  const [conversation, { data = [] }, answers] = await Promise.all([
    reading,
    upstream.call({ path, query: { limit: 20 }, reads: listOf(ConversationMessage) }),
    readAnswers(upstream, 'conversations', id),
  ]);
  const messages = data
    .filter(({ role }) => role !== 'system')
    .map((message) => ({
      content: withoutPlanningRules(message.content),
      authorKind: message.role === 'assistant' ? 'agent' : 'user',
      agentRole: message.agent_role ?? 'pm',
      agentType: message.sender,
      mentions: message.mentions,
      at: message.created_at,
    }));
  return { conversation, messages: talkInOrder(messages, answers) };
}

/**
 * Where an agent goes on in a conversation, also when a request is tried again: in its session, or from what was said.
 * Agents keep their sessions by folder, so `keepsSession` is false for work elsewhere.
 */
export function goesOnFrom(
  { conversation, messages }: Talk,
  { agentType, role, keepsSession = true }: Pick<RunTurnOpts, 'agentType' | 'role' | 'keepsSession'>,
  asked?: string,
): Pick<RunTurnOpts, 'resumeSessionId' | 'taskHistory' | 'missedTalk'> {
  const resumeSessionId = keepsSession
    ? resolveResumeSessionId(conversation, agentType, role, asked)
    : undefined;
  return { resumeSessionId, ...retell(messages, keepsSession && !resumeSessionId, agentType, role) };
}

/**
 * What an agent is told when it has to begin anew, and when it goes on in its session. One that has spoken here and has no
 * session left (`isFresh`) was given a new start on purpose.
 */
function retell(talk: readonly Said[], isFresh: boolean, agentType: string, agentRole = 'pm') {
  const last = talk.findLastIndex((said) => said.agentType === agentType && said.agentRole === agentRole);
  const since = talk.slice(last + 1);
  const isMissing = since.some(({ authorKind }) => authorKind === 'agent');
  const tell = (when: string, said: readonly Said[]) => {
    const text = formatProjectChannelHistory(said, '');
    return text && `What was said in this conversation ${when}:\n\n${text}`;
  };
  return {
    taskHistory: isFresh && last >= 0 ? undefined : tell('before', talk),
    missedTalk: isMissing ? tell('since your last turn', since) : undefined,
  };
}

/**
 * The session in which this agent goes on. An agent that is given another one's session ends at once, without a word,
 * so the page's choice only counts where the record shows a session of this agent. A teammate's is never the page's.
 */
export function resolveResumeSessionId(
  conversation: Partial<Conversation> | undefined,
  agent: string,
  role?: string,
  asked?: string,
): string | undefined {
  const { metadata } = conversation ?? {};
  const stored =
    conversationCapture.agentSessionsOf(metadata)[conversationSessionKey(agent, role)]?.sessionId;
  if (role) return stored || undefined;
  const { agentSession, claudeSessionId } = metadata ?? {};
  const older = agentSession
    ? agentSession.agent === agent && agentSession.sessionId
    : agent === FIRST_AGENT && claudeSessionId;
  const own = stored || older || undefined;
  return own && (asked ?? own);
}

/** Tells the agent which apps the message speaks of, and how it finds out more about them. */
export function appendAppMentions(prompt: string, mentions: unknown, role?: string): string {
  const lines = (Array.isArray(mentions) ? mentions : []).flatMap((mention) => {
    const { type, label, value } = isRecord(mention) ? mention : {};
    const app =
      type === 'quarn_app' && typeof value === 'string' ? parseQuarnAppMentionValue(value) : undefined;
    if (!app) return [];
    const name = inOneLine(textOf(label) ?? '') || app.appId;
    const where = app.localPath ? `code at \`${app.localPath}\`` : 'no folder linked on this computer';
    return [`- ${name} — app id \`${app.appId}\`, ${where}`];
  });
  if (lines.length === 0) return prompt;
  return [
    prompt,
    '',
    'Apps mentioned above (Brimlet runs these):',
    ...lines,
    'See their live state with the app id: `brimlet project app <id>` shows the app (type, status, addresses, folder). ' +
      (role && !allowsCli(role, 'env')
        ? ''
        : '`brimlet env list --app <id>` shows its environment variables. ') +
      'Work on the code in the folder given. ' +
      'Where no folder is linked, say so; never guess one.',
  ].join('\n');
}

/** A step or a teammate that was sent from here counts as well, and so do the owner's other computers. */
export async function turnStatus(call: Call<'GET /conversations/:conversationId/turn'>): Promise<void> {
  const { response, upstream, conversationId } = call;
  const isMeant = (run: WorkingRun) => run.conversationId === conversationId;
  const here = listActiveRuns().filter(isMeant);
  const elsewhere =
    here.length > 0 ? [] : (await runsKnownElsewhere(upstream, conversationId)).filter(isMeant);
  const runs = [...here, ...elsewhere];
  sendData(response, {
    active: runs.length > 0,
    isAnswering: runs.some(({ subtaskId }) => !subtaskId),
    isElsewhere: elsewhere.length > 0,
    activeSubtaskIds: runs.flatMap(({ subtaskId }) => subtaskId ?? []),
  });
}

/** Ends the answer being written; when there is none, the steps that were sent from here. */
export async function stopTurn(call: Call<'POST /conversations/:conversationId/turn/stop'>): Promise<void> {
  const { response, daemon, conversationId } = call;
  const isMeant = (run: Pick<WorkingRun, 'conversationId'>) => run.conversationId === conversationId;
  const others = () => stopRunsEverywhere(daemon, isMeant, [conversationId]);
  sendData(response, { stopped: stopTurnUnder(conversationId) || (await others()) > 0 });
}

export function listCommands({ response, query }: Call): void {
  sendData(response, agentCommands(query.get('agent') || undefined));
}

/** The commands of an agent's menu that work without a terminal. `ok` says whether it happened. */
export async function runAgentCommand(
  call: Call<'POST /conversations/:conversationId/agent-commands/run'>,
): Promise<void> {
  const { response, upstream, conversationId: id } = call;
  const body = await sentFields(call);
  const command = textOf(body.command) ?? '';
  switch (command) {
    case 'new_session': {
      const agent = textOf(body.agent);
      const { ok } = await conversationCapture.changeMetadata(upstream, id, (stored) =>
        withoutSession(stored, agent),
      );
      sendData(response, { ok, command });
      break;
    }
    case 'switch_model': {
      const model = textOf(body.model) ?? null;
      const { ok } = await conversationCapture.changeMetadata(upstream, id, () => ({ model }));
      sendData(response, { ok, command, model });
      break;
    }
    case 'continue_last': // A turn goes on in its session by itself.
      sendData(response, { ok: true, command });
      break;
    default:
      sendData(response, { ok: false, command, interactiveOnly: true });
  }
}

/** Forgets one agent's session; every other agent keeps its own. */
function withoutSession({ agent_type, metadata }: Conversation, named: string | undefined) {
  const agent = named ?? (agent_type || FIRST_AGENT);
  const { [agent]: _, ...agentSessions } = conversationCapture.agentSessionsOf(metadata);
  return {
    agentSessions,
    ...(metadata?.agentSession?.agent === agent && { agentSession: null }),
    ...(agent === FIRST_AGENT && metadata?.claudeSessionId && { claudeSessionId: null }),
  };
}
