import type { IncomingMessage, ServerResponse } from 'node:http';
import { recordOf } from '@/common/daemon/json.pure';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, relay } from '@/quarn/daemon/server/relay';
import { sendError } from '@/quarn/daemon/server/respond';
import type { RouteContext, RouteHandler } from '@/quarn/daemon/server/types';

/** As much as the cloud takes. A film travels inside the question about it. */
export const MAX_MEDIA_CHARS = 100 * 1024 * 1024;

/** Questions about what a film shows or a recording says. */
export const handleMediaUnderstanding: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, projectId, medium, action, more] = segments;
  if (family !== 'projects' || !projectId || more) return false;
  if (method === 'GET' && medium === 'media-understanding' && action === 'usage') {
    return relay(context);
  }
  return isQuestion(method, segments) && relayQuestion(request, response, context);
};

handleMediaUnderstanding.maxBodyChars = (method, segments) =>
  isQuestion(method, segments) ? MAX_MEDIA_CHARS : undefined;

const isQuestion = (method: string, [family, , medium, action]: readonly string[]) =>
  method === 'POST' &&
  family === 'projects' &&
  (medium === 'video' || medium === 'audio') &&
  action === 'understand';

/** Passes a question about a picture, film or recording on once it says what it asks, and of what. */
export async function relayQuestion(
  request: IncomingMessage,
  response: ServerResponse,
  context: RouteContext,
): Promise<true> {
  if (await refuseUnreadableBody(context)) return true;
  const question = readUnderstandingBody(await readFields(request));
  if (question.ok) return relay(context, { body: question.body });
  sendError(response, 'bad_request', question.message);
  return true;
}

type Understanding =
  { ok: true; body: { source: unknown; query: string; task?: string } } | { ok: false; message: string };

const isBlank = (value: unknown) => typeof value !== 'string' || value.trim() === '';

function readUnderstandingBody({ source, query, task }: Record<string, unknown>): Understanding {
  const refuse = (message: string): Understanding => ({ ok: false, message });
  if (typeof query !== 'string' || isBlank(query)) return refuse('A query is required.');
  const { type, url, data } = recordOf(source);
  if (type !== 'url' && type !== 'base64') {
    return refuse('source is required: { type: "url", url } or { type: "base64", data, mimeType }');
  }
  if (type === 'url' && isBlank(url)) return refuse('source.url is required for type "url".');
  if (type === 'base64' && isBlank(data)) return refuse('source.data is required for type "base64".');
  return { ok: true, body: { source, query: query.trim(), ...(typeof task === 'string' && { task }) } };
}
