import { setTimeout as sleep } from 'node:timers/promises';
import { anyText, textOf } from '@/common/daemon/json.pure';
import { Channel, ChannelPage, ChannelSteps, ChannelWords } from '@/common/records/channel';
import { readAs } from '@/common/records/schema';
import { detectAgents } from '@/quarn/cli/agent-detector';
import { ensureProjectFolder } from '@/quarn/daemon/apps/project-folder';
import { fetchBusinessContext, fetchConnectedApps } from '@/quarn/daemon/context/business-context';
import { fetchProjectBrief } from '@/quarn/daemon/context/project-brief';
import { startFiledPlans, withWorkOfTasks } from '@/quarn/daemon/planning/project-task-runner';
import { isRunActive } from '@/quarn/daemon/runs/active-runs';
import { readAnswers, talkInOrder } from '@/quarn/daemon/runs/answered-questions';
import { channelResumeSession } from '@/quarn/daemon/runs/channel-sessions';
import { laneOfChannel, makeProjectChannelSink } from '@/quarn/daemon/runs/project-channel-sink';
import {
  appendProjectChannelFileMentions,
  appendProjectChannelPmInstructions,
  formatMissedTalk,
  formatProjectChannelHistory,
  projectChannelOrigin,
  projectChannelRunKey,
} from '@/quarn/daemon/runs/project-channel-turn';
import { endElsewhere, runsKnownElsewhere } from '@/quarn/daemon/runs/runs-elsewhere';
import type { RunTurnOpts } from '@/quarn/daemon/runs/turn-options';
import { requestAsWritten } from '@/quarn/daemon/runs/written-requests';
import { redactTexts } from '@/quarn/daemon/server/redact.pure';
import { pickQuery, relay, sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, relayUpstream, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { appendAppMentions } from './conversation-turn';
import { meantProject } from './task-changes';
import { appsMentioned } from './turn-folders';
import { refuseTurn, startTurnUnder, stopTurnUnder, type TurnFields } from './turn-start';
import { teamOf, whoTakes } from './turn-team';

/** How many messages a new agent is told of at most. */
const HISTORY = 100;

/** The rooms in which the owner talks to the project's team: the cloud keeps them, the team answers from here. */
export const projectChannelRoutes = routes({
  'GET /project-channels': (call) =>
    relay(call, { query: { project: meantProject(call), ...pickQuery(call.query) } }),
  async 'GET /project-channels/:channelId/turn'({ response, upstream, channelId }) {
    const key = projectChannelRunKey(channelId);
    const isHere = isRunActive(key);
    const others = isHere ? [] : await runsKnownElsewhere(upstream, key);
    const isElsewhere = others.some((run) => run.projectChannelId === channelId);
    const active = isHere || isElsewhere;
    sendData(response, { active, isAnswering: active, isElsewhere, activeSubtaskIds: [] });
  },
  'POST /project-channels/:channelId/masked': {
    ownerOnly: 'write to the team here',
    async answer(call) {
      const words = readAs(ChannelWords, await sentFields(call));
      if (!words) throw new Refusal('Say in `content` what you write.');
      await untilTeamHasSpoken(call);
      sendData(call.response, redactTexts(words));
    },
  },
  'POST /project-channels/:channelId/turn': {
    ownerOnly: 'ask the team here',
    answer: (call) =>
      startTurnUnder(projectChannelRunKey(call.channelId), call, (body) => prepare(call, body)),
  },
  async 'POST /project-channels/:channelId/turn/stop'({ response, upstream, channelId }) {
    const key = projectChannelRunKey(channelId);
    const elsewhere = () => endElsewhere(upstream, key, (run) => run.projectChannelId === channelId);
    const stopped = stopTurnUnder(key) || (await elsewhere());
    sendData(response, { stopped });
  },
});

const readChannel = ({ upstream, channelId }: Call<'channelId'>) =>
  upstream.call({ path: upstreamPath('project-channels', channelId), reads: Channel });

/** Longer than the outbox rests between two tries. */
const SPOKEN_WITHIN_MS = 10_000;

/**
 * The owner's words go straight to the cloud. What the team said before them, while that was away, has to stand there first:
 * below them it would be taken for a step on the way to the next answer.
 */
async function untilTeamHasSpoken(call: Call<'channelId'>): Promise<void> {
  const { outbox } = call.daemon;
  const lane = laneOfChannel(call.channelId);
  // A cloud that is still away won't take the owner's words either, and says so at once.
  if (!outbox.isWaiting(lane) || !(await readChannel(call)).ok) return;
  await Promise.race([outbox.taken(lane), sleep(SPOKEN_WITHIN_MS, undefined, { ref: false })]);
}

/** The owner's message is in the channel already; this has it answered. */
type Starting = Call<'POST /project-channels/:channelId/turn'>;

async function prepare(call: Starting, body: TurnFields<Starting>): Promise<RunTurnOpts | undefined> {
  const { response, daemon, upstream, channelId } = call;
  const messageId = textOf(body.messageId);
  if (!messageId) throw new Refusal('Say in `messageId` which message is to be answered.');

  // Which tools are here is asked further down; finding out takes its time after a pause.
  void detectAgents().catch(() => {});
  // The channel is nearly always one of the project that is open: what is known of that is read without waiting.
  const open = daemon.openProject.getActiveScope().projectId;
  const early = open ? readFacts(call, open) : undefined;
  const [channel, page, answers] = await Promise.all([
    readChannel(call),
    upstream.call({
      path: upstreamPath('project-channels', channelId, 'messages'),
      query: { limit: HISTORY },
      reads: ChannelPage,
    }),
    readAnswers(upstream, 'project-channels', channelId),
  ]);
  if (!channel.ok) {
    relayUpstream(response, channel);
    return undefined;
  }
  if (!page.ok) {
    relayUpstream(response, page);
    return undefined;
  }
  const projectId = channel.data.project_id ?? '';
  const facts = await (early && projectId === open ? early : readFacts(call, projectId));
  const { data: messages } = page.data;
  const place = messages.findIndex(({ id }) => id === messageId);
  const kept = messages[place]?.content.trim();
  if (!kept) return refuseTurn(response, 'empty_prompt');
  const request = requestAsWritten(messageId, kept, textOf(body.content)?.trim());
  const wasHeard = messages.slice(place + 1).some(({ authorKind }) => authorKind === 'agent');

  const addressed = textOf(body.agentRole);
  const role = addressed === 'pm' ? undefined : addressed;
  const who = await whoTakes(facts.team, {
    role,
    agentType: textOf(body.agentType),
    // An empty text is a choice too: the tool's own default.
    model: anyText(body.model),
    effort: anyText(body.effort),
  });
  if (!who.ok) return refuseTurn(response, 'agent_not_available', who.message);
  const { agentType, model } = who.runner;
  const { folder, businessContext, connectedApps, projectBrief } = facts;
  if (!folder.ok) throw new Refusal(folder.message, 409, 'folder_unavailable');

  const apps = await appsMentioned(call, projectId, body.mentions);
  const prompt = appendProjectChannelFileMentions(appendAppMentions(request, apps), body.mentions);
  const session = await channelResumeSession(channelId, agentType, role);
  const said = talkInOrder(
    messages.map((message) => ({ ...message, at: message.createdAt })),
    answers,
  );
  const history = formatProjectChannelHistory(said, messageId);
  const missed =
    session && formatMissedTalk(said, messageId, { heard: session.heard, agentRole: role, agentType });
  return {
    ...who.runner,
    roles: facts.team.roles,
    ...projectChannelOrigin(channelId, messageId, role),
    runKey: projectChannelRunKey(channelId),
    projectId,
    cwd: folder.path,
    prompt: role ? prompt : appendProjectChannelPmInstructions(prompt),
    request,
    isAgain: wasHeard && (await hasBegun(call, messageId)),
    resumeSessionId: session?.id,
    businessContext,
    connectedApps,
    projectBrief,
    taskHistory: history && `What was said in this channel before:\n\n${history}`,
    missedTalk: missed && `What others said in this channel since your last turn:\n\n${missed}`,
    verify: false,
    onFinished(end) {
      if (!role) return startFiledPlans(call.daemon, end, textOf(body.planStarts), folder.path);
    },
    sink: makeProjectChannelSink(call.daemon.outbox, {
      channelId,
      messageId,
      role,
      agentId: agentType,
      model,
    }),
  };
}

/** Whether somebody did something for the message already, before it was asked again. */
async function hasBegun({ upstream, channelId }: Starting, messageId: string): Promise<boolean> {
  const path = upstreamPath('project-channels', channelId, 'steps');
  const { data: page } = await upstream.call({ path, reads: ChannelSteps });
  return page?.data.some(({ message_id }) => message_id === messageId) ?? false;
}

/** What a turn is told of its project, who of the team takes it, and where. */
async function readFacts(call: Call, projectId: string) {
  const { upstream } = call;
  const [team, folder, businessContext, connectedApps, projectBrief] = await Promise.all([
    teamOf(upstream, projectId),
    ensureProjectFolder(call.daemon, projectId),
    fetchBusinessContext(upstream, projectId),
    fetchConnectedApps(upstream, projectId),
    fetchProjectBrief(upstream, projectId, (tasks) => withWorkOfTasks(upstream, projectId, tasks)),
  ]);
  return { team, folder, businessContext, connectedApps, projectBrief };
}
