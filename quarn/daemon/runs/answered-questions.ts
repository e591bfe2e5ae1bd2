import { recordOf, textOf } from '@/common/daemon/json.pure';
import { ConversationStep, StepPage } from '@/common/records/conversation';
import { readTime } from '@/common/text/relative-time.pure';
import { inOneLine } from '@/common/text/text-clamp.pure';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { Said } from './project-channel-turn';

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
  const answers = answered.slice(-MOST).map(async ({ id: step, title, input, created_at: at }) => {
    const path = upstreamPath(kind, id, 'steps', step);
    const output = recordOf((await upstream.call({ path, reads: ConversationStep })).data?.output);
    const question = inOneLine(textOf(recordOf(input).message) ?? title ?? '');
    const answer = textOf(output.output);
    if (!answer) return [];
    return [{ authorKind: 'user', content: `(asked: ${question}) ${answer}`, mentions: output.mentions, at }];
  });
  return (await Promise.all(answers)).flat();
}

interface Timed extends Said {
  at: string;
}

/** Everything that was said, in its order. */
export const talkInOrder = (...said: readonly Timed[][]): Timed[] =>
  said.flat().sort((a, b) => readTime(a.at) - readTime(b.at));
