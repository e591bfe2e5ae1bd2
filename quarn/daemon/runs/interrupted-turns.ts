import { recordOf } from '@/common/daemon/json.pure';
import { ChannelSteps } from '@/common/records/channel';
import type { JobRun } from '@/common/records/job-run';
import { notifyAgentRequest } from '@/quarn/daemon/server/local-work';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { CloudParts } from '@/quarn/daemon/server/types';
import { makeAiAgentTaskSink } from './ai-task-sink';
import { makeConversationSink } from './conversation-sink';
import { tellEnd } from './live-turn';
import { type ChannelSinkOptions, makeProjectChannelSink } from './project-channel-sink';
import { runHeadline } from './run-identity.pure';
import { agentRequestHref } from './run-notices.pure';
import { isOpenStatus, type RunSink } from './run-sink';
import type { TurnSnapshot } from './turn-options';

/** Some of them still waited for their turn. */
const INTERRUPTED =
  'Interrupted: Brimlet was closed before this was finished. What was done stays; ask again to go on from there.';

/** Says so where the turns reported that ended with an app that died, and leads their owner there. */
export async function tellInterrupted(cloud: CloudParts, jobs: readonly JobRun[]): Promise<void> {
  await Promise.all(
    jobs.map(async ({ optsSnapshot }) => {
      const turn: Partial<TurnSnapshot> = recordOf(optsSnapshot);
      const sink = sinkOf(cloud, turn);
      if (!sink) return;
      await tellEnd({ sink }, INTERRUPTED);
      await sink.onRunEnd?.('failed', INTERRUPTED);
      notifyAgentRequest({
        projectId: turn.projectId,
        title: 'A request broke off when Brimlet was closed',
        body: runHeadline(turn.request ?? turn.prompt ?? '') ?? null,
        href: agentRequestHref(turn),
      });
    }),
  );
}

/** Where the turn reported. Steps of a plan go on by themselves, and the plan tells that. */
function sinkOf(cloud: CloudParts, turn: Partial<TurnSnapshot>): RunSink | undefined {
  const { subtaskId, taskId, conversationId, role, model, agentType: agentId = '' } = turn;
  const { projectChannelId: channelId, projectChannelMessageId: messageId } = turn;
  if (subtaskId) return undefined;
  if (channelId && messageId) return channelSink(cloud, { channelId, messageId, agentId, model, role });
  // Such a task shows why it failed.
  if (taskId) return { ...makeAiAgentTaskSink(cloud.outbox, { taskId }), createMessage: async () => {} };
  return conversationId ? makeConversationSink(cloud.outbox, conversationId, {}) : undefined;
}

/** Nobody else closes the steps of a channel, which would seem to be under way for ever. */
function channelSink({ upstream, outbox }: CloudParts, options: ChannelSinkOptions): RunSink {
  const { channelId, messageId } = options;
  const sink = makeProjectChannelSink(outbox, options);
  return {
    ...sink,
    async onRunEnd() {
      const { data: page } = await upstream.call({
        path: upstreamPath('project-channels', channelId, 'steps'),
        reads: ChannelSteps,
      });
      for (const { id, message_id, status } of page?.data ?? []) {
        if (message_id === messageId && isOpenStatus(status))
          await sink.patchStep(id, { status: 'cancelled' });
      }
    },
  };
}
