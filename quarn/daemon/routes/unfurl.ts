import { previewLink } from '@/quarn/daemon/runs/link-fetch';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';

/** What a link in a message leads to. */
export const handleUnfurl: RouteHandler = async (_, response, { method, segments, query }) => {
  if (method !== 'GET' || segments[0] !== 'unfurl' || segments.length > 1) return false;
  const address = query.get('url')?.trim();
  if (address) sendData(response, await previewLink(address));
  else sendError(response, 'bad_request', 'Which address?');
  return true;
};
