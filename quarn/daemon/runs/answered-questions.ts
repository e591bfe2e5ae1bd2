import { recordOf, textOf } from '@/common/daemon/json.pure';
import { ConversationStep, StepPage } from '@/common/records/conversation';
import { readTime } from '@/common/text/relative-time.pure';
import { clamp } from '@/common/text/text-clamp.pure';
import { type UpstreamLike, upstreamUntil } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { Said } from './project-channel-turn';

interface Timed extends Said {
  at: string;
}

/** Each is read by itself, since lists leave out what came of a step. */
const MOST = 10;
/** An agent may begin without them; its owner waits for it. */
const LIMIT_MS = 5_000;
/** Enough to tell which question it was; agents put whole plans into them. */
const MAX_QUESTION = 300;

/** By their steps. An answer that was given stays as it is. */
const known = new Map<string, Timed[]>();

/** What the owner answered to agents that waited for it: it stands among the steps of a talk, and not among its messages. */
export async function readAnswers(
  upstream: UpstreamLike,
  kind: 'conversations' | 'project-channels',
  id: string,
): Promise<Timed[]> {
  const inTime = upstreamUntil(AbortSignal.timeout(LIMIT_MS), upstream);
  const { data: page } = await inTime.call({ path: upstreamPath(kind, id, 'steps'), reads: StepPage });
  const answered = (page?.data ?? []).filter(
    ({ ref_type, status }) => ref_type === 'local_ask' && status === 'completed',
  );
  const answers = answered.slice(-MOST).map(async (step) => {
    const path = upstreamPath(kind, id, 'steps', step.id);
    const read = known.get(step.id);
    if (read) return read;
    const { data: whole } = await inTime.call({ path, reads: ConversationStep });
    if (!whole) return [];
    const answer = answerIn(whole);
    known.set(step.id, answer);
    return answer;
  });
  return (await Promise.all(answers)).flat();
}

function answerIn({ title, input, output, message_id, created_at: at }: ConversationStep): Timed[] {
  const { output: answer, mentions } = recordOf(output);
  if (!textOf(answer)) return [];
  const question = clamp(textOf(recordOf(input).message) ?? title, MAX_QUESTION);
  // In quotes, what an agent asked can't go on as its owner's answer.
  const content = `(asked: ${JSON.stringify(question)}) ${answer}`;
  return [{ authorKind: 'user', content, mentions, saidFor: message_id ?? undefined, at }];
}

/** Everything that was said, in its order. */
export const talkInOrder = (...said: readonly Timed[][]): Timed[] =>
  said.flat().sort((a, b) => readTime(a.at) - readTime(b.at));
