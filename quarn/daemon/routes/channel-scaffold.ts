import { upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { planOf, scaffoldChannel } from '@/quarn/daemon/workbench/channel-scaffold';
import { passAppHere } from './apps';
import { answerScaffold } from './scaffold-answer';

const WORDS = {
  noFolder: 'This app has no folder on this computer yet — link one so its channel file can be created.',
  failed: "Couldn't create the channel file.",
};

/**
 * Creates the file by which an agent app answers on a channel. How is the registry's word and never the caller's, who could
 * name any command.
 */
export const handleChannelScaffold: RouteHandler = async (_request, response, context) => {
  const { method, segments, upstream } = context;
  const [family, appId = '', part, channelId = '', action, ...more] = segments;
  if (method !== 'POST' || family !== 'apps' || part !== 'channels') return false;
  if (!channelId || action !== 'scaffold' || more.length > 0) return false;
  if (!(await passAppHere({ ...context, appId }))) return true;

  const channel = await upstream.call({ path: upstreamPath('channels', channelId) });
  const plan = planOf(channel.data);
  if (!channel.ok) {
    const message = "Couldn't load that channel's contract, so there is nothing to create.";
    sendError(response, 'upstream_error', message, 502);
  } else if (!plan) sendData(response, { channelId, path: '', written: false, skipped: 'no-plan' });
  else
    await answerScaffold(response, context, appId, WORDS, async (folder) => ({
      channelId,
      ...(await scaffoldChannel(folder, plan)),
    }));
  return true;
};
