import { recordOf } from '@/common/daemon/json.pure';
import { relay, relayed, sentFields } from '@/quarn/daemon/server/relay';
import { Refusal } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

/** As much as the cloud takes. A film travels inside the question about it. */
export const MAX_MEDIA_CHARS = 100 * 1024 * 1024;

/** Questions about what a film shows or a recording says. */
export const mediaUnderstandingRoutes = routes({
  'GET /projects/:projectId/media-understanding/usage': relayed(),
  'POST /projects/:projectId/video/understand': { limit: MAX_MEDIA_CHARS, answer: relayQuestion },
  'POST /projects/:projectId/audio/understand': { limit: MAX_MEDIA_CHARS, answer: relayQuestion },
});

/** Passes a question about a picture, film or recording on once it says what it asks, and of what. */
export async function relayQuestion(call: Call): Promise<void> {
  await relay(call, { body: readQuestion(await sentFields(call)) });
}

const isBlank = (value: unknown) => typeof value !== 'string' || value.trim() === '';

function readQuestion({ source, query, task }: Record<string, unknown>) {
  if (typeof query !== 'string' || isBlank(query)) throw new Refusal('A query is required.');
  const { type, url, data } = recordOf(source);
  if (type !== 'url' && type !== 'base64') {
    throw new Refusal('source is required: { type: "url", url } or { type: "base64", data, mimeType }');
  }
  if (type === 'url' && isBlank(url)) throw new Refusal('source.url is required for type "url".');
  if (type === 'base64' && isBlank(data)) throw new Refusal('source.data is required for type "base64".');
  return { source, query: query.trim(), ...(typeof task === 'string' && { task }) };
}
