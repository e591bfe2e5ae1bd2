import { pageActions } from './page-actions';
import type * as server from './server/project-channels';

export const {
  listProjectChannels,
  createProjectChannelResult,
  renameProjectChannel,
  deleteProjectChannel,
  loadChannelMessages,
  loadChannelUpdates,
  postChannelMessage,
  searchChannel,
  setChannelMessagePinned,
  getChannelMessageSteps,
  getChannelMessageStepDetail,
} = pageActions<typeof server>('project-channels');
