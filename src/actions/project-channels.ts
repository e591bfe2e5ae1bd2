import { pageActions } from './page-actions';
import type * as server from './server/project-channels';

export type { ChannelResult } from './server/project-channels';

export const {
  listProjectChannels,
  createProjectChannelResult,
  renameProjectChannel,
  deleteProjectChannel,
  loadChannelMessages,
  loadChannelUpdates,
  postChannelMessage,
  searchChannel,
  loadChannelMessageContext,
  setChannelMessagePinned,
  getChannelMessageSteps,
  getChannelMessageStepDetail,
  attachTaskToMessage,
  removeMessageAttachment,
} = pageActions<typeof server>('project-channels');
