import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody, relay } from '@/quarn/daemon/server/relay';
import { sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { MAX_MEDIA_CHARS, relayQuestion } from './media-understanding';

/** Pictures that the cloud draws for a project, and questions about pictures. */
export const handleImages: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, projectId, area, action, more] = segments;
  if (family !== 'projects' || !projectId || area !== 'images' || more) return false;
  switch (`${method} ${action}`) {
    case 'GET usage':
      return relay(context);
    case 'POST understand':
      return relayQuestion(request, response, context);
    case 'POST generate': {
      if (await refuseUnreadableBody(context)) return true;
      const { prompt, referenceImageUrls: references } = await readFields(request);
      if (!isWritten(prompt)) {
        sendError(response, 'bad_request', 'A prompt is required to generate an image.');
        return true;
      }
      const body = {
        prompt: prompt.trim(),
        ...(Array.isArray(references) && { referenceImageUrls: references.filter(isWritten) }),
      };
      return relay(context, { body });
    }
    default:
      return false;
  }
};

handleImages.maxBodyChars = (method, [family, , area, action]) =>
  method === 'POST' && family === 'projects' && area === 'images' && action === 'understand'
    ? MAX_MEDIA_CHARS
    : undefined;

const isWritten = (value: unknown): value is string => typeof value === 'string' && value.trim() !== '';
