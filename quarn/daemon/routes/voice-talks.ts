import { recordOf } from '@/common/daemon/json.pure';
import type { KeptTalk } from '@/common/daemon/routes/conversations';
import { idOf, writeToCloud } from '@/quarn/daemon/cloud/lasting';
import { sentBody, upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { TypedResponse } from '@/quarn/daemon/server/terms';
import type { Call, CloudParts } from '@/quarn/daemon/server/types';
import { brimletFile } from '@/system/home-paths';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

/**
 * Writes down what is spoken with the voice agent: the talk, its words, the tasks that come of it and its end. Nobody
 * repeats a word because the cloud was busy when it fell.
 */
const kept = { ownerOnly: 'write down what they said', answer: keep };

export const voiceTalkRoutes = routes({
  'POST /voice-talks': kept,
  'PATCH /voice-talks/:talkId': kept,
  'POST /voice-talks/:talkId/messages': kept,
  'POST /voice-talks/:talkId/tasks': kept,
});

/** It answers all four. */
type Keeping = Omit<Call, 'response'> & { response: TypedResponse<KeptTalk> };

async function keep(call: Keeping): Promise<void> {
  const { response, daemon, method, segments } = call;
  const body = await sentBody(call);
  const [, talkId] = segments;
  const talks = '/v1/voice-conversations';
  const sent = writeToCloud(daemon.outbox, `voice talk ${talkId ?? ''}`, {
    path: talks + upstreamPath(...segments.slice(1)),
    absolute: true,
    method: method === 'PATCH' ? 'PATCH' : 'POST',
    query: { project_id: recordOf(body).project_id },
    body,
    changes: [{ kind: 'voice', of: { talkId } }],
    // The words of a talk are read with it.
    ...(talkId && { list: talks + upstreamPath(talkId) }),
  });
  const id = await idOf(sent);
  const answer = await sent.answer;
  if (!talkId && id) {
    await note(id, daemon.upstream.account());
    if (!answer) void sent.taken.then(() => rename(id, sent.id()));
  } else if (talkId && method === 'PATCH') {
    await note(talkId);
    // A talk that began while the cloud was away goes by another id here.
    if (id) await note(id);
  }
  if (answer && !answer.ok) sendError(response, answer.errorCode, answer.errorMessage, answer.status);
  else sendData(response, { id, isWaiting: !answer });
}

/** Whose talks are open, by their ids: an app that dies can't say that they are over. */
const openTalks = () => brimletFile('voice-talks.json');

const note = (talk: string, account?: string) =>
  updateJsonFile(openTalks(), (stored) => {
    const { [talk]: _, ...others } = recordOf(stored);
    return account === undefined ? others : { ...others, [talk]: account };
  });

/** The cloud has it by now, under an id of its own, or never will. */
const rename = (talk: string, id: string | null) =>
  updateJsonFile(openTalks(), (stored) => {
    const { [talk]: account, ...others } = recordOf(stored);
    return id && account !== undefined ? { ...others, [id]: account } : others;
  });

/** Ends the talks of an app that died. Right only before this one has begun any. */
export async function endAbandonedTalks({ upstream, outbox }: CloudParts): Promise<void> {
  const account = upstream.account();
  for (const [talk, owner] of Object.entries(recordOf(await readJsonFile(openTalks())))) {
    if (owner !== account) continue;
    writeToCloud(outbox, `voice talk ${talk}`, {
      path: `/v1/voice-conversations${upstreamPath(talk)}`,
      absolute: true,
      method: 'PATCH',
      body: { status: 'ended' },
      changes: [{ kind: 'voice', of: { talkId: talk } }],
    });
    await note(talk);
  }
}
