import { toast } from 'sonner';
import { isLocalAgentModel } from '@/common/agents/model-ids.pure';
import { type ContextTag, contextBlock } from '@/common/mentions/context-block.pure';
import { fileMentionLines } from '@/common/mentions/file-mentions.pure';
import type { AppRecord, AppWish } from '@/common/records/app';
import type { MessageMention } from '@/common/records/mention';
import { messageOf } from '@/common/text/error-message.pure';
import { trackTaskCreated } from '@/src/analytics/analytics';
import { promptOf, startAiTask } from '@/src/components/ai-tasks/start-ai-task';
import { aiTaskHref } from '@/src/components/common/page-links.pure';
import { composeMessage } from '@/src/components/composer/send-target.pure';
import { startAppConversation } from '@/src/components/conversation/start-app-conversation';
import { type IntentFile, stageWorkIntent, type WorkDestination } from './work-intent';

/** The app that software work is about: one that is there, or one that is to be made first. */
export type AppChoice = { kind: 'app'; app: AppRecord } | { kind: 'new'; wish: AppWish };

export interface HomeRequest {
  destination: WorkDestination;
  projectId: string;
  text: string;
  files: readonly IntentFile[];
  tags: readonly ContextTag[];
  model: string;
  app: AppChoice | null;
  deviceId?: string | null;
}

const NOBODY = { roles: [], cloudAgents: [] };

/** A request as a message to the project's team: the words as people read them, and apart from them what they point at. */
export function messageToTeam(
  text: string,
  files: readonly IntentFile[] = [],
  tags: readonly ContextTag[] = [],
): { task: string; mentions: MessageMention[] } {
  const attached = files.map(({ name, url, path = url, description }) => ({ name, path, note: description }));
  const message = composeMessage(text, attached, NOBODY);
  if ('error' in message) throw new Error(message.error);
  const pointed = tags.map(({ type, label, value }) => ({ type, label, value }));
  // Of a message's mentions, agents are only told what they can open; a skill or a program stands ahead of the words.
  const isTold = (tag: (typeof pointed)[number]) => fileMentionLines([tag]).length > 0;
  const untold = pointed.filter((tag) => !isTold(tag));
  return {
    task: contextBlock(untold) + message.text,
    mentions: [...message.mentions, ...pointed.filter(isTold)],
  };
}

/**
 * Sends a request to where it belongs, and leads there. What takes its time goes on at the next page. Fails with the
 * reason, and then nothing was started.
 */
export async function submitHomePrompt(request: HomeRequest, go: (href: string) => void): Promise<void> {
  const { destination, projectId, text, files, tags, model, app } = request;
  if (destination === 'computer') return startComputerTask(request, go);
  // A model of the cloud can't work on an app that lies here.
  const agent = isLocalAgentModel(model) ? model : undefined;
  if (destination === 'quarn' && app?.kind === 'app') {
    const message = messageToTeam(text, files, tags);
    return go(await startAppConversation({ projectId, app: app.app, model: agent, ...message }));
  }
  // Pictures of what is pointed at stay here.
  const contextTags = tags.map(({ type, label, value, url }) => ({ type, label, value, url }));
  const staged = stageWorkIntent({
    destination,
    prompt: text,
    projectId,
    contextIds: [],
    files,
    contextTags,
    model: agent,
    ...(app?.kind === 'new' && { createApp: app.wish }),
    autoStart: destination === 'quarn',
    createdAt: Date.now(),
  });
  if (!staged) throw new Error('This is too long to hand over. Put the long part into a file and attach it.');
  go(destination === 'quarn' ? '/quarn' : '/automation');
}

async function startComputerTask(
  { projectId, text, files, tags, model, deviceId }: HomeRequest,
  go: (href: string) => void,
): Promise<void> {
  let created = false;
  try {
    const request = { ...promptOf(text, tags), projectId, model, files, deviceId };
    await startAiTask(request, ({ id }) => {
      created = true;
      trackTaskCreated({
        task_id: id,
        project_id: projectId,
        category: 'computer',
        model,
        is_followup: false,
        has_files: files.length > 0,
        has_context_tags: tags.length > 0,
      });
      go(aiTaskHref(id));
    });
  } catch (failure) {
    if (!created) throw failure;
    // The task stands, and offers to ask for it again.
    toast.error(messageOf(failure));
  }
}
