/*
 * Answers for a project's pictures: usage goes straight through to the cloud, questions share
 * their handler with the other media, and drawing has its own steps here. A drawing request is
 * reduced to a prompt and reference addresses, then either relayed as it is or, on request,
 * answered with the pictures themselves inside.
 */
import { firstText } from '@/common/daemon/json.pure';
import { type GeneratedImage, GeneratedImages } from '@/common/records/generated-images';
import { relay, relayed, sentFields, upstreamPath } from '@/quarn/daemon/server/relay';
import { Refusal, relayUpstream } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { MAX_MEDIA_CHARS, relayQuestion } from './media-understanding';

/** Pictures that the cloud draws for a project, and questions about pictures. */
export const imageRoutes = routes({
  'GET /projects/:projectId/images/usage': relayed(),
  'POST /projects/:projectId/images/understand': { limit: MAX_MEDIA_CHARS, answer: relayQuestion },
  'POST /projects/:projectId/images/generate': generate,
});

/**
 * Only `inline: true` takes the longer way; the text "true" doesn't count. There the answer is
 * read as `GeneratedImages`, each picture is fetched, and `bringAlong` changes the records in
 * place, so `relayUpstream` sends the changed ones. A failed drawing skips the fetching and is
 * relayed as it came.
 */
async function generate(call: Call<'POST /projects/:projectId/images/generate'>): Promise<void> {
  const fields = await sentFields(call);
  const { referenceImageUrls: references } = fields;
  const prompt = firstText(fields.prompt);
  if (!prompt) throw new Refusal('A prompt is required to generate an image.');
  const referenceImageUrls = Array.isArray(references)
    ? references.filter((url) => firstText(url))
    : undefined;
  const body = { prompt, referenceImageUrls };
  if (fields.inline !== true) return relay(call, { body });
  const path = upstreamPath(...call.segments);
  const drawn = await call.upstream.call({ path, body, reads: GeneratedImages, changes: [] });
  if (drawn.ok) await Promise.all(drawn.data.images.map(bringAlong));
  relayUpstream(call.response, drawn);
}

/** Agents often have no network, or don't know the way out. */
async function bringAlong(image: GeneratedImage): Promise<void> {
  // A picture that can't be fetched, or is answered with an error status, keeps its public
  // address.
  const picture = await fetch(image.publicUrl).catch(() => undefined);
  if (!picture?.ok) return;
  const content = Buffer.from(await picture.arrayBuffer()).toString('base64');
  image.publicUrl = `data:${picture.headers.get('content-type') ?? ''};base64,${content}`;
}
