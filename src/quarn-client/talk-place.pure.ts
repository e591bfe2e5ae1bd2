import { to } from '@/common/daemon/routes';

/** Where one talks with agents. */
export type TalkPlace = { conversationId: string } | { channelId: string };

/** Where the daemon tells and starts what agents answer there. */
export const turnPathOf = (place: TalkPlace) =>
  'channelId' in place
    ? to('/project-channels/:channelId/turn', place)
    : to('/conversations/:conversationId/turn', place);

export const stopPathOf = (place: TalkPlace) =>
  'channelId' in place
    ? to('/project-channels/:channelId/turn/stop', place)
    : to('/conversations/:conversationId/turn/stop', place);
