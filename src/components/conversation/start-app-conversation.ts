import { toRoleAgent } from '@/common/agents/agent-ids.pure';
import {
  isLocalAgentModel,
  localAgentIdFromModel,
  localEffortFromModel,
  localModelFromModel,
} from '@/common/agents/model-ids.pure';
import type { MessageMention } from '@/common/records/mention';
import { channelAppHref, channelHref } from '@/src/components/common/page-links.pure';
import { putIntoChannel } from '@/src/components/composer/message-queue';
import { sendToChannel } from '@/src/components/composer/task-send';
import { usualChannel } from './usual-channel';

export interface StartAppConversationInput {
  projectId: string;
  /** What it is about; without it the team finds that out. */
  app?: { id: string; name?: string | null; type?: string | null } | null;
  /** What is wanted; without it the channel is only opened. */
  task: string;
  mentions?: readonly MessageMention[];
  /** "local:codex#gpt-5#high", or a model of the cloud. */
  model?: string | null;
  /** Works where the model names no agent. */
  agent?: string | null;
}

/** Asks the project's team for something, mostly about one app. Answers where the talk goes on, or fails with the reason. */
export async function startAppConversation({
  projectId,
  app,
  task,
  mentions = [],
  model,
  agent,
}: StartAppConversationInput): Promise<string> {
  const channel = await usualChannel(projectId);
  const href = app
    ? channelAppHref(projectId, channel.id, app.id, app.name, app.type)
    : channelHref(projectId, channel.id);
  const content = task.trim();
  if (!content) return href;

  const isLocal = isLocalAgentModel(model);
  const agentId = (isLocal && localAgentIdFromModel(model)) || agent;
  await putIntoChannel(sendToChannel, {
    to: 'channel',
    projectId,
    channelId: channel.id,
    content,
    mentions: [
      ...(app ? [{ type: 'app', label: app.name?.trim() || 'App', value: app.id }] : []),
      ...mentions,
    ],
    runOn: {
      agentType: agentId ? toRoleAgent(agentId) : undefined,
      model: (isLocal ? localModelFromModel(model) : model) || undefined,
      effort: (isLocal && localEffortFromModel(model)) || undefined,
    },
  });
  return href;
}
