import type { AiRequest } from '@/common/records/ai-request';
import type { Channel, ChannelWords } from '@/common/records/channel';
import type {
  Conversation,
  ConversationArtifact,
  ConversationMessage,
  ConversationStep,
} from '@/common/records/conversation';
import type { MessageMention } from '@/common/records/mention';
import type { VoiceMessage } from '@/common/records/voice-conversation';
import { changes, looks, shows } from './line';

/** Who answers a message, where its owner chose. An empty text names the tool's own default. */
interface ChosenRunner {
  agentType?: string;
  agentRole?: string;
  model?: string;
  effort?: string;
  /** Of a message that waited in a page. The same one isn't answered twice. */
  waitingId?: string;
}

interface TurnInConversation extends ChosenRunner {
  prompt: string;
  projectId?: string;
  /** Where the agent works. */
  cwd?: string;
  projectTaskId?: string;
  webAppId?: string;
  autonomy?: string;
  /** Which plans start as soon as they are filed: "smart" or "auto"; otherwise their owner approves each. */
  planStarts?: string;
  verify?: boolean;
  mentions?: readonly MessageMention[];
  resumeSessionId?: string;
}

/** Whether an agent has begun to answer. Pages word a refusal themselves where it brings no `message`. */
export interface TurnStart {
  started: boolean;
  /** False: this agent can't be started here. */
  supported?: boolean;
  reason?: 'agent_busy' | 'agent_not_available' | 'empty_prompt';
  message?: string;
}

interface TurnStatus {
  active: boolean;
  /** Somebody answers in the talk itself, beside those who do steps of its plan. */
  isAnswering: boolean;
  /** Another of the owner's computers answers. */
  isElsewhere: boolean;
  /** The steps that agents do for it. */
  activeSubtaskIds: string[];
}

export interface NewTalk {
  project_id: string;
  voice_agent_id: string;
  sub_agent_id?: string;
  metadata?: object;
  /** It is about a folder of this computer. */
  is_collab?: boolean;
  directory?: string;
}

export type SpokenMessage = Pick<VoiceMessage, 'role' | 'content'> & { metadata?: object };

/** A part of a talk with the voice agent, once it is written down. */
export interface KeptTalk {
  id: string | null;
  /** The cloud can't take it yet. */
  isWaiting: boolean;
}

interface SentStep {
  type?: string;
  title?: string;
  status?: string;
  input?: object;
  output?: object;
}

export const conversationsLines = {
  // conversations
  'GET /conversations': shows('conversations')
    .asks<'project' | 'scope' | 'webAppId' | 'status' | 'limit' | 'offset'>({ webAppId: 'app' })
    .relays<Conversation[]>(),
  'POST /conversations': changes('conversations')
    .takes<{
      projectId?: string;
      webAppId?: string;
      title?: string;
      scopeType?: string;
      agentType?: string;
      projectTaskId?: string;
    }>({ projectTaskId: 'task', webAppId: 'app' })
    .relays<Conversation>(),
  'GET /conversations/:conversationId': shows('conversations').relays<Conversation>(),
  'PATCH /conversations/:conversationId': changes('conversations')
    .takes<{
      webAppId?: string;
      title?: string;
      status?: string;
      archived?: boolean;
      metadata?: object;
      projectTaskId?: string;
    }>({ projectTaskId: 'task', webAppId: 'app' })
    .relays<Conversation>(),
  'DELETE /conversations/:conversationId': changes('conversations'),
  'GET /conversations/:conversationId/messages': shows('talk')
    .asks<'limit' | 'before' | 'after'>()
    .relays<ConversationMessage[]>(),
  'POST /conversations/:conversationId/messages': changes('talk')
    .takes<{ role: string; sender: string; content: string; mentions?: readonly MessageMention[] }>()
    .relays<ConversationMessage>(),
  'GET /conversations/:conversationId/steps': shows('talk')
    .asks<'limit' | 'before' | 'after'>()
    .relays<{ data: ConversationStep[] }>(),
  'POST /conversations/:conversationId/steps': changes('talk').takes<SentStep>(),
  'GET /conversations/:conversationId/steps/:stepId': shows('talk').relays<ConversationStep>(),
  'PATCH /conversations/:conversationId/steps/:stepId': changes('talk').takes<SentStep>(),
  'GET /conversations/:conversationId/interactions': shows('talk').asks<'status'>(),
  'POST /conversations/:conversationId/interactions': changes('talk').takes<{
    type: string;
    payload?: unknown;
  }>(),
  'PATCH /conversations/:conversationId/interactions/:interactionId': changes('talk').takes<{
    status?: string;
    response?: unknown;
  }>(),
  'GET /conversations/:conversationId/artifacts': shows('results')
    .asks<'kind'>()
    .relays<ConversationArtifact[]>(),
  'POST /conversations/:conversationId/artifacts': changes('results', 'talk')
    .takes<{ kind: string; title?: string }>()
    .relays<ConversationArtifact>(),
  'POST /conversations/:conversationId/activate': looks()
    .takes<{ projectId?: string }>()
    .gives<{ activated: true; conversationId: string }>(),
  'GET /conversations/:conversationId/agent-commands': looks().asks<'agent'>(),
  'POST /conversations/:conversationId/agent-commands/run': changes('conversations')
    .takes<{ command: string; agent?: string; model?: string }>()
    .gives<{
      ok: boolean;
      command: string;
      model?: string | null;
      /** It only works in a terminal. */
      interactiveOnly?: boolean;
    }>(),
  'GET /conversations/:conversationId/turn': shows('runs').gives<TurnStatus>(),
  'POST /conversations/:conversationId/turn': changes('runs')
    .takes<TurnInConversation>({
      projectTaskId: 'task',
      resumeSessionId: null,
      waitingId: null,
      webAppId: 'app',
    })
    .gives<TurnStart>(),
  'POST /conversations/:conversationId/turn/stop': changes('runs').gives<{ stopped: boolean }>(),

  // project_channels
  'GET /project-channels': shows('channels').asks<'project'>().relays<Channel[]>(),
  'GET /project-channels/:channelId/turn': shows('runs').gives<TurnStatus>(),
  /** What its owner wrote, as the channel keeps it: without the secrets in it. */
  'POST /project-channels/:channelId/masked': looks()
    .takes<ChannelWords>({ 'askReplies.askId': null, 'askReplies.sourceMessageId': null })
    .gives<ChannelWords>(),
  'POST /project-channels/:channelId/turn': changes('runs')
    .takes<
      ChosenRunner & {
        messageId: string;
        /** As its owner wrote it, for the agent alone. */
        content?: string;
        mentions?: readonly MessageMention[];
        /** Which plans start by themselves once they are filed. */
        planStarts?: string;
      }
    >({
      messageId: null,
      waitingId: null,
    })
    .gives<TurnStart>(),
  'POST /project-channels/:channelId/turn/stop': changes('runs').gives<{ stopped: boolean }>(),

  // voice_talks
  'POST /voice-talks': changes('voice')
    .takes<NewTalk>({ sub_agent_id: null, voice_agent_id: null })
    .gives<KeptTalk>(),
  'PATCH /voice-talks/:talkId': changes('voice').takes<{ status: 'ended' }>().gives<KeptTalk>(),
  'POST /voice-talks/:talkId/messages': changes('voice').takes<SpokenMessage>().gives<KeptTalk>(),
  'POST /voice-talks/:talkId/tasks': changes('voice')
    .takes<{ task_id: string }>({ task_id: null })
    .gives<KeptTalk>(),

  // asks
  'GET /asks': shows('asks')
    .asks<'taskId' | 'conversationId' | 'channelId' | 'projectChannelId'>({
      // Whoever asks hears of the questions of their own project alone.
      channelId: null,
      conversationId: null,
      projectChannelId: null,
      taskId: null,
    })
    .gives<{ asks: AiRequest[] }>(),
  'POST /asks/:askId/respond': changes('asks', 'tasks')
    .takes<{ response: unknown; mentions?: readonly MessageMention[] }>()
    .gives<{ answered: boolean }>(),
  'POST /asks/:askId/cancel': changes('asks', 'tasks').gives<{ cancelled: boolean }>(),
};
