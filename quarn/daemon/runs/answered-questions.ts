import { recordOf, textOf } from '@/common/daemon/json.pure';
import { ConversationStep, StepPage } from '@/common/records/conversation';
import { readTime } from '@/common/text/relative-time.pure';
import { inOneLine } from '@/common/text/text-clamp.pure';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { Said } from './project-channel-turn';

interface Timed extends Said {
  at: string;
}

/** Each is read by itself, since lists leave out what came of a step. */
const MOST = 10;

/** What the owner answered to agents that waited for it: it stands among the steps of a talk, and not among its messages. */
export async function readAnswers(
  upstream: UpstreamLike,
  kind: 'conversations' | 'project-channels',
  id: string,
): Promise<Timed[]> {
  const { data: page } = await upstream.call({ path: upstreamPath(kind, id, 'steps'), reads: StepPage });
  const answered = (page?.data ?? []).filter(
    ({ ref_type, status }) => ref_type === 'local_ask' && status === 'completed',
  );
  const whole = answered.slice(-MOST).map(async (step) => {
    const path = upstreamPath(kind, id, 'steps', step.id);
    return (await upstream.call({ path, reads: ConversationStep })).data;
  });
  return (await Promise.all(whole)).flatMap((step) => (step ? answerIn(step) : []));
}

function answerIn({ title, input, output, message_id, created_at: at }: ConversationStep): Timed[] {
  const { output: answer, mentions } = recordOf(output);
  if (!textOf(answer)) return [];
  const question = inOneLine(textOf(recordOf(input).message) ?? title ?? '');
  const content = `(asked: ${question}) ${answer}`;
  return [{ authorKind: 'user', content, mentions, saidFor: message_id ?? undefined, at }];
}

/** Everything that was said, in its order. */
export const talkInOrder = (...said: readonly Timed[][]): Timed[] =>
  said.flat().sort((a, b) => readTime(a.at) - readTime(b.at));
