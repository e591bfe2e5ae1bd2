import { upstreamPath } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import { channelPlanOf, scaffoldChannel } from '@/quarn/daemon/workbench/channel-scaffold';
import { answerScaffold } from './scaffold-answer';

const WORDS = {
  noFolder: 'This app has no folder on this computer yet — link one so its channel file can be created.',
  failed: "Couldn't create the channel file.",
};

/**
 * Creates the file by which an agent app answers on a channel. How is the registry's word and never the caller's, who could
 * name any command.
 */
export const channelScaffoldRoutes = routes({
  async 'POST /apps/:appId/channels/:channelId/scaffold'(call) {
    const { response, upstream, channelId } = call;
    const channel = await upstream.call({ path: upstreamPath('channels', channelId) });
    if (!channel.ok) {
      const message = "Couldn't load that channel's contract, so there is nothing to create.";
      return sendError(response, 'upstream_error', message, 502);
    }
    const plan = channelPlanOf(channel.data);
    if (!plan) return sendData(response, { channelId, path: '', written: false, skipped: 'no-plan' });
    await answerScaffold(call, WORDS, async (folder) => ({
      channelId,
      ...(await scaffoldChannel(folder, plan)),
    }));
  },
});
