/*
 * Sends one question together with one picture, video or recording to a chat completions endpoint
 * and returns the text of the answer. Whether a model is set up and whether the project has looks
 * left is checked before anything is sent. A look is stored only once a text has come back, so a
 * failed call leaves no record.
 */
import type { Cloud } from './cloud';
import { hasModel } from './cloud-model';
import { badRequest, Failure, notConfigured } from './failure';
import { quota } from './pictures';

/** Asks a cloud model what a picture, a video or a recording shows. */

export type MediaKind = 'images' | 'video' | 'audio';

export interface Understanding {
  source: { type: 'url'; url: string } | { type: 'base64'; data: string; mimeType: string };
  query: string;
}

function part(kind: MediaKind, source: Understanding['source']): object {
  const url = source.type === 'url' ? source.url : `data:${source.mimeType};base64,${source.data}`;
  if (kind === 'images') return { type: 'image_url', image_url: { url } };
  if (kind === 'video') return { type: 'video_url', video_url: { url } };
  // Thrown while the request's body is being built, so nothing has been sent yet. Past this line
  // the source can only be base64.
  if (source.type === 'url') throw badRequest('A recording is sent as its data, not as an address.');
  // The format is what follows the last slash of the type: `audio/wav` gives `wav`.
  return {
    type: 'input_audio',
    input_audio: { data: source.data, format: source.mimeType.split('/').at(-1) },
  };
}

export async function understand(cloud: Cloud, project: string, kind: MediaKind, asked: Understanding) {
  if (!hasModel(cloud))
    throw notConfigured('No cloud model is set up on this machine that could look at this.');
  const { used, limit } = quota(cloud, project, 'understanding');
  // With a limit of 10, the tenth look passes at 9 used and the next is refused at 10.
  if (used >= limit)
    throw new Failure(429, 'rate_limited', `This project has used its ${limit} looks of this month.`);
  const base = cloud.env.OPENROUTER_BASE_URL || 'https://openrouter.ai/api/v1';
  const answer = await fetch(`${base}/chat/completions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${cloud.env.OPENROUTER_API_KEY}` },
    body: JSON.stringify({
      model: 'openrouter/auto',
      messages: [{ role: 'user', content: [{ type: 'text', text: asked.query }, part(kind, asked.source)] }],
    }),
    signal: AbortSignal.timeout(5 * 60_000),
  });
  // A body that isn't JSON becomes null and ends in the 502 below, as does an error reply without
  // a text. The reply's status isn't looked at.
  const body = await answer.json().catch(() => null);
  const text = body?.choices?.[0]?.message?.content;
  if (typeof text !== 'string')
    throw new Failure(502, 'model_failed', body?.error?.message ?? 'The model gave no answer.');
  cloud.store.insert('understanding', project, { kind });
  return { text };
}
