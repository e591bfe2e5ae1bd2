import { firstText } from '@/common/daemon/json.pure';
import { relay, relayed, sentFields } from '@/quarn/daemon/server/relay';
import { Refusal } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';
import { MAX_MEDIA_CHARS, relayQuestion } from './media-understanding';

/** Pictures that the cloud draws for a project, and questions about pictures. */
export const imageRoutes = routes({
  'GET /projects/:projectId/images/usage': relayed(),
  'POST /projects/:projectId/images/understand': { limit: MAX_MEDIA_CHARS, answer: relayQuestion },
  'POST /projects/:projectId/images/generate': generate,
});

async function generate(call: Call<'POST /projects/:projectId/images/generate'>): Promise<void> {
  const fields = await sentFields(call);
  const { referenceImageUrls: references } = fields;
  const prompt = firstText(fields.prompt);
  if (!prompt) throw new Refusal('A prompt is required to generate an image.');
  const referenceImageUrls = Array.isArray(references)
    ? references.filter((url) => firstText(url))
    : undefined;
  await relay(call, { body: { prompt, referenceImageUrls } });
}
