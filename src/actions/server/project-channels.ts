/*
 * Reads and changes a project's channels and their messages, and hands failures back as data. Each
 * call gives `result` a function that builds its path; `send` makes the request, logs a failure
 * and rethrows it, and `result` turns that into an error text with a status. Posts with a waiting
 * id also share a map in this process, so that repeating one doesn't send it twice.
 */
import {
  Channel,
  ChannelMessage,
  ChannelPage,
  ChannelSearch,
  ChannelSteps,
  ChannelUpdates,
} from '@/common/records/channel';
import { ConversationStep } from '@/common/records/conversation';
import { listOf } from '@/common/records/schema';
import { failureInWords } from '@/common/text/error-message.pure';
import { CloudError } from '@/src/actions/cloud-error';
import { type CloudRequest, cloudRequest, pathSegment } from './core-api';

/** Channel requests never throw: a page shows `error` where the data would stand. */
export type ChannelResult<T> =
  { data: T; error: null; status: null } | { data: null; error: string; status: number | null };

/**
 * Thrown by `send` after it has logged the failure. It must stay a `CloudError`, as `result` keeps
 * the message and status only of those.
 */
export class ChannelApiError extends CloudError {
  override name = 'ChannelApiError';
}

const root = (projectId: string) => `/projects/${pathSegment(projectId)}/channels`;
const one = (projectId: string, channelId: string) => `${root(projectId)}/${pathSegment(channelId)}`;
const message = (projectId: string, channelId: string, messageId: string) =>
  `${one(projectId, channelId)}/messages/${pathSegment(messageId)}`;

async function send<T>(path: string, options: CloudRequest<T>): Promise<NoInfer<T>> {
  try {
    return await cloudRequest(path, options);
  } catch (error) {
    // `cloudRequest` already turns timeouts and lost connections into a `CloudError`. Anything
    // else passes unchanged and gets the general text in `result`.
    if (!(error instanceof CloudError)) throw error;
    const { status, code } = error;
    // The log tells only whether the address is set, not what it is.
    const baseUrlSet = Boolean(process.env.BRIMLET_CORE_API_SERVICE_BASE_URL);
    console.error(`[channels] ${options.method ?? 'GET'} ${path} failed`, { status, code, baseUrlSet });
    throw new ChannelApiError(error.message || 'The request failed.', status, code);
  }
}

/**
 * The path comes as a function so that it is built inside the `try`. For an empty id `pathSegment`
 * throws, and the caller gets `{ data: null, status: 400 }` with the error text instead of an
 * exception.
 */
async function result<T>(path: () => string, options: CloudRequest<T>): Promise<ChannelResult<NoInfer<T>>> {
  try {
    return { data: await send(path(), options), error: null, status: null };
  } catch (error) {
    if (error instanceof CloudError) {
      // `status` is null where no answer came, as when the service couldn't be reached.
      return { data: null, error: failureInWords(error.message), status: error.status };
    }
    return { data: null, error: 'Couldn’t reach the server.', status: null };
  }
}

export function listProjectChannels(projectId: string) {
  return result(() => root(projectId), { reads: listOf(Channel) });
}

export function createProjectChannelResult(projectId: string, name: string) {
  return result(() => root(projectId), { method: 'POST', body: { name }, reads: Channel });
}

export function renameProjectChannel(projectId: string, channelId: string, name: string) {
  return result(() => one(projectId, channelId), { method: 'PATCH', body: { name }, reads: Channel });
}

export async function deleteProjectChannel(
  projectId: string,
  channelId: string,
): Promise<ChannelResult<null>> {
  const outcome = await result(() => one(projectId, channelId), { method: 'DELETE' });
  // Success is told by `error`, not by `data`, which may be null in both cases. Whatever body the
  // backend sent for the deletion is replaced by null.
  return outcome.error === null ? { ...outcome, data: null } : outcome;
}

export function loadChannelMessages(
  projectId: string,
  channelId: string,
  query: { limit?: number; afterSeq?: string | number; beforeSeq?: string | number } = {},
) {
  return result(() => `${one(projectId, channelId)}/messages`, { query, reads: ChannelPage });
}

export function loadChannelUpdates(
  projectId: string,
  channelId: string,
  {
    afterSeq,
    taskIds = [],
    openStepIds = [],
    ...rest
  }: {
    afterSeq: string | number;
    taskIds?: string[];
    openStepIds?: string[];
    limit?: number;
    afterStepSeq?: string | number;
  },
) {
  // Ids travel as one value: `['a', 'b']` becomes `a,b`. An empty list joins to an empty text and
  // so becomes undefined, which `queryText` leaves out of the address.
  const list = (ids: string[]) => ids.join(',') || undefined;
  const query = { afterSeq, taskIds: list(taskIds), openStepIds: list(openStepIds), ...rest };
  return result(() => `${one(projectId, channelId)}/updates`, { query, reads: ChannelUpdates });
}

type Posted = Promise<ChannelResult<ChannelMessage>>;
/**
 * Holds promises, not finished results, so that a repeat joins a post that is still under way.
 * Posts that succeeded stay here and answer later repeats with the same message.
 */
const waited = new Map<string, Posted>();

/** `waitingId`: of a message that waited in a page. One that was left before it heard the answer sends it again. */
export function postChannelMessage(
  projectId: string,
  channelId: string,
  content: string,
  mentions: unknown[] = [],
  askReplies: { sourceMessageId: string; askId: string; text: string }[] = [],
  waitingId?: string,
): Posted {
  const known = waitingId && waited.get(waitingId);
  if (known) return known;
  const body = {
    content,
    ...(mentions.length ? { mentions } : {}),
    ...(askReplies.length ? { askReplies } : {}),
  };
  const posted = result(() => `${one(projectId, channelId)}/messages`, {
    method: 'POST',
    body,
    reads: ChannelMessage,
  });
  if (waitingId) {
    // Stored before anything is awaited, so a second call with the same id can't slip in between
    // and send again.
    waited.set(waitingId, posted);
    // `result` turns failures into values, so a failed post arrives here with `data` null. Its
    // entry is removed and the next try sends anew.
    void posted.then(({ data }) => data || waited.delete(waitingId));
  }
  return posted;
}

export function searchChannel(
  projectId: string,
  channelId: string,
  filters: Record<string, string | number | boolean | null | undefined>,
) {
  // Empty filters are dropped here because `queryText` leaves out only null and undefined. `{
  // text: 'plan', from: '' }` becomes `{ text: 'plan' }`, while `false` and `0` are kept.
  const query = Object.fromEntries(Object.entries(filters).filter(([, value]) => value !== ''));
  return result(() => `${one(projectId, channelId)}/search`, { query, reads: ChannelSearch });
}

export function loadChannelMessageContext(projectId: string, channelId: string, messageId: string) {
  return result(() => `${message(projectId, channelId, messageId)}/context`, { reads: ChannelPage });
}

export function setChannelMessagePinned(
  projectId: string,
  channelId: string,
  messageId: string,
  pinned: boolean,
) {
  // Unpinning gives `reads` although it is a `DELETE`, so a 404 comes back as an error and isn't
  // taken as done.
  return result(() => `${message(projectId, channelId, messageId)}/pin`, {
    method: pinned ? 'POST' : 'DELETE',
    reads: ChannelMessage,
  });
}

export function getChannelMessageSteps(
  projectId: string,
  channelId: string,
  query: { afterSeq?: string | number; limit?: number } = {},
) {
  return result(() => `${one(projectId, channelId)}/steps`, { query, reads: ChannelSteps });
}

export function getChannelMessageStepDetail(projectId: string, channelId: string, stepId: string) {
  return result(() => `${one(projectId, channelId)}/steps/${pathSegment(stepId)}`, {
    reads: ConversationStep,
  });
}

export function attachTaskToMessage(projectId: string, channelId: string, messageId: string, taskId: string) {
  return result(() => `${message(projectId, channelId, messageId)}/attachments`, {
    method: 'POST',
    body: { resourceType: 'task', resourceId: taskId },
  });
}

export function removeMessageAttachment(
  projectId: string,
  channelId: string,
  messageId: string,
  attachmentId: string,
) {
  // Without `reads`, an attachment that is already gone (404) gives `data` null and no error.
  return result(
    () => `${message(projectId, channelId, messageId)}/attachments/${pathSegment(attachmentId)}`,
    {
      method: 'DELETE',
    },
  );
}
