/*
 * Gives pages the channel calls of a project. Reads pass through unannounced, while writes
 * announce the kinds they touch, narrowed to a project or to one channel in it.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('project-channels');

/**
 * Gets the whole argument list of the action and uses the first, so it fits only actions that take
 * the project's id first. Another string in that place would still compile.
 */
const ofProject = (projectId: string) => ({ projectId });
/**
 * Needs the project's id first and the channel's second; arguments after these are ignored.
 */
const ofChannel = (projectId: string, channelId: string) => ({ projectId, channelId });

export const listProjectChannels = looks('listProjectChannels');
export const loadChannelMessages = looks('loadChannelMessages');
export const loadChannelUpdates = looks('loadChannelUpdates');
export const searchChannel = looks('searchChannel');
export const getChannelMessageSteps = looks('getChannelMessageSteps');
export const getChannelMessageStepDetail = looks('getChannelMessageStepDetail');
export const createProjectChannelResult = changes('createProjectChannelResult', ['channels'], ofProject);
export const renameProjectChannel = changes('renameProjectChannel', ['channels'], ofProject);
/**
 * Also names goals, so views of the project's goals load again along with its channels.
 */
export const deleteProjectChannel = changes('deleteProjectChannel', ['channels', 'goals'], ofProject);
export const postChannelMessage = changes('postChannelMessage', ['talk'], ofChannel);
export const setChannelMessagePinned = changes('setChannelMessagePinned', ['talk'], ofChannel);
