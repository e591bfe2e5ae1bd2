import { OWN_CHOICE_OF_MODEL } from '@/common/agents/model-names.pure';
import { parseAgentCards } from '@/common/cards/agent-blocks.pure';
import { isRecord } from '@/common/daemon/json.pure';
import type { Change } from '@/common/daemon/kinds';
import { STOPPED } from '@/common/steps/talk.pure';
import { idOf, type Write, writeToCloud } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { redact, redactValue } from '@/quarn/daemon/server/redact.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { grantArtifactRead, usableArtifactPath } from './artifact-location';
import { keepChannelSession } from './channel-sessions';
import { errorCardBlock } from './run-errors.pure';
import type { RunSink } from './run-sink';

/**
 * Where the turns of a project channel report: the team's words become messages of the channel, what it does becomes
 * steps below the message that started the turn.
 */

export interface ChannelSinkOptions {
  channelId: string;
  /** The message that started the turn. */
  messageId: string;
  agentId: string;
  model?: string;
  /** The teammate who was addressed; the manager when nobody was. */
  role?: string;
}

/** What the team says and does in one channel arrives in order. */
export const laneOfChannel = (channelId: string) => `channel ${channelId}`;

export function makeProjectChannelSink(outbox: Outbox, options: ChannelSinkOptions): RunSink {
  const { channelId, messageId, agentId, model, role } = options;
  const changes: Change[] = [{ kind: 'talk', of: { channelId } }];
  const send = (record: Omit<Write, 'changes'>) =>
    writeToCloud(outbox, laneOfChannel(channelId), { ...record, changes });

  const handedOver = new Set<string>();
  let hasSpoken = false;
  let lastSaid: string | null = null;
  const sink: RunSink = {
    async createMessage({ content, sender, context, messageType }) {
      const words = redact(content).trim();
      if (!words) return;
      hasSpoken = true;
      const text = messageType === 'status' ? asEnd(words) : words;
      const agentType = sender && sender !== 'brimlet' ? sender : agentId;
      // Another tool that took over doesn't run on the model that was chosen for this one.
      const own = agentType === agentId ? model : undefined;
      const named = isRecord(context) && typeof context.model === 'string' ? context.model : undefined;
      const said = send({
        path: upstreamPath('project-channels', channelId, 'messages'),
        method: 'POST',
        body: {
          content: text,
          agentRole: role ?? 'pm',
          agentType,
          agentModel: named || own || OWN_CHOICE_OF_MODEL,
        },
      });
      await said.answer;
      lastSaid = said.id();
    },

    async createStep({ type, title, status, agent, refType, refId, input, output }) {
      // Others may have asked meanwhile: the record of what came of a request also names its answer.
      const about = refType === 'change_summary' ? lastSaid : refId;
      const step = { type, title, status, agent, refType, refId: about, input, output };
      const body = { messageId, ...(redactValue(step) as object) };
      const path = upstreamPath('project-channels', channelId, 'steps');
      return idOf(send({ path, method: 'POST', body }));
    },

    async patchStep(stepId, patch) {
      const path = upstreamPath('project-channels', channelId, 'steps', stepId);
      await send({ path, method: 'PATCH', body: redactValue(patch) }).answer;
    },

    // What is made for the owner belongs to the tasks that are filed here. What an agent hands over by itself, and what only
    // the owner can do next, stands on a card below whatever the agent goes on to say.
    async createArtifact({ title, localPath, url, refType, data }) {
      let card: object;
      const path = usableArtifactPath(localPath);
      const place = path || url;
      if (refType === 'connection' && url) card = { kind: 'link', title, url };
      else if (refType === 'billing') {
        const summary = `${data?.reason ?? ''} You find your credits in the settings, under “Credits & Usage”.`;
        card = { kind: 'result', verdict: 'waiting', title, summary };
      } else if (refType === 'agent_declared' && place && !handedOver.has(place)) {
        handedOver.add(place);
        grantArtifactRead(path);
        card = path ? { kind: 'file', title, path } : { kind: 'link', title, url };
      } else return;
      const content = `\`\`\`brimlet-card\n${JSON.stringify(card)}\n\`\`\``;
      await sink.createMessage({ role: 'assistant', sender: 'brimlet', content });
    },

    // A channel doesn't say which request an answer is for: one without any would be given a part of the next one's.
    async onRunEnd(outcome) {
      if (hasSpoken || outcome === 'failed') return;
      const content = outcome === 'cancelled' ? STOPPED : 'Done.';
      await sink.createMessage({ role: 'assistant', sender: 'brimlet', content });
    },

    async setSession(agent, sessionId) {
      await keepChannelSession(channelId, agent, role, { id: sessionId, heard: messageId });
    },
  };
  return sink;
}

/** A channel has no mark but a card for an answer that broke off and can be asked for again. */
const asEnd = (words: string): string =>
  words === STOPPED || parseAgentCards(words).length > 0
    ? words
    : errorCardBlock("Couldn't finish this turn", words).trim();
