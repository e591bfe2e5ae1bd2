/*
 * Reads and changes agent tasks, their steps, artifacts and history in the cloud. Lists can be
 * joined into threads from two reads, and a thread's history is filled up with the steps of its
 * follow-ups. Most functions reject when their request fails, but createAiAgentTask and
 * fetchFileContentFromUrl return the failure as a value, and some secondary reads are allowed to
 * fail without spoiling the main result. No state is kept between calls.
 */
import { wordsOfPrompt } from '@/common/mentions/context-block.pure';
import {
  AiAgentTask,
  TaskArtifact,
  TaskHistory,
  type TaskHistoryWithSteps,
  TaskStep,
} from '@/common/records/ai-agent-task';
import { listOf } from '@/common/records/schema';
import { jobOf } from '@/common/tasks/ai-agent-task';
import { asThreads } from '@/common/tasks/thread-status.pure';
import { messageOf, thrownInWords } from '@/common/text/error-message.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { CloudError } from '@/src/actions/cloud-error';
import { cloudRequest, pathSegment } from './core-api';
import { readWebFile } from './web-file';

const ROOT = '/v1/ai-agent-tasks';
const one = (taskId: string) => `${ROOT}/${pathSegment(taskId)}`;
const artifacts = (taskId: string) => `${one(taskId)}/artifacts`;

type Fields = Record<string, unknown>;

/**
 * Counts for the whole project, not per task: with more follow-ups than this, the older ones are
 * missing from the threads.
 */
const LATEST_FOLLOW_UPS = 100;

export async function getAiAgentTasksByProjectId(
  projectId: string,
  primaryOnly?: boolean,
  options: {
    limit?: number;
    offset?: number;
    sort?: 'asc' | 'desc';
    is_collab?: boolean;
    directory?: string;
  } = {},
): Promise<AiAgentTask[]> {
  // Both kinds of list come from this one path; just the query differs.
  const read = (query: Record<string, string | number | boolean | undefined>) =>
    cloudRequest(`${ROOT}/project/${pathSegment(projectId)}`, { query, reads: listOf(AiAgentTask) });
  // Without primaryOnly, primary tasks and follow-ups come back in one flat list, just as the
  // options ask for them.
  if (!primaryOnly) return read(options);
  // The two reads run side by side. The options, with their limit and offset, hold for the primary
  // tasks alone; the follow-ups are the newest of the project whichever page is asked for. A
  // failed read of the primary tasks still rejects.
  const [tasks, followUps] = await Promise.all([
    read({ is_primary: true, ...options }),
    // Without them, each task says at least how it ended itself.
    read({ is_primary: false, limit: LATEST_FOLLOW_UPS, sort: 'desc' }).catch(() => []),
  ]);
  return asThreads(tasks, followUps);
}

/** What a task is found by in a list of thousands. */
export type TaskHead = Pick<AiAgentTask, 'id' | 'name' | 'task' | 'status' | 'created_at' | 'trigger_id'> & {
  /** The scheduled job whose run it is. */
  job?: string;
};

/** A page of a project's tasks, newest first, with no more of each request than its beginning. */
export async function getTaskHeads(
  projectId: string,
  page: { limit: number; offset: number },
): Promise<TaskHead[]> {
  // Offset and limit count primary tasks: with limit 50 and offset 100, the first 100 are skipped
  // and up to 50 follow.
  const tasks = await getAiAgentTasksByProjectId(projectId, true, { ...page, sort: 'desc' });
  // Names its fields one by one, so that a field added to the record isn't sent along unless it is
  // listed here. Metadata is used for the job and then left behind. The prompt goes through
  // wordsOfPrompt before it is cut, so the limit of 300 applies to what that returns.
  return tasks.map(({ id, name, task, status, created_at, trigger_id, metadata }) => ({
    id,
    name,
    status,
    created_at,
    trigger_id,
    job: jobOf({ metadata }),
    task: beginningOf(wordsOfPrompt(task), 300),
  }));
}

export function getAiAgentTasksByWorkflowExecution(executionId: string): Promise<AiAgentTask[]> {
  return cloudRequest(`${ROOT}/workflow-execution/${pathSegment(executionId)}`, {
    reads: listOf(AiAgentTask),
  });
}

export function getAiAgentTaskById(taskId: string): Promise<AiAgentTask> {
  return cloudRequest(one(taskId), { reads: AiAgentTask });
}

export function getAiAgentTaskSteps(taskId: string, { limit }: { limit?: number } = {}): Promise<TaskStep[]> {
  return cloudRequest(`${one(taskId)}/steps`, { query: { limit }, reads: listOf(TaskStep) });
}

/**
 * Each half declares the other's field as undefined, so a caller may read data or error before
 * testing success.
 */
type CreatedTask =
  | { success: true; data: AiAgentTask; error?: undefined }
  | { success: false; data?: undefined; error: { message: string; status: number | null; code?: string } };

/**
 * Hands a failed request back as a value, with the status and code beside the words, so that
 * callers can tell one refusal from another.
 */
export async function createAiAgentTask(task: Fields): Promise<CreatedTask> {
  try {
    return {
      success: true,
      data: await cloudRequest(ROOT, { method: 'POST', body: task, reads: AiAgentTask }),
    };
  } catch (error) {
    // The cast checks nothing at run time. An error without a status gets null, and one without a
    // code leaves it undefined.
    const { status = null, code } = error as CloudError;
    return { success: false, error: { message: thrownInWords(error), status, code } };
  }
}

/** Resolves when nobody works on it any more; it may have been over before. */
export async function cancelAiAgentTask(taskId: string): Promise<void> {
  await cloudRequest(`${one(taskId)}/cancel`, { method: 'POST', body: {} }).catch((error: CloudError) => {
    // A 409 counts as done; with any other status, or none, the caller gets the error.
    if (error.status !== 409) throw error;
  });
}

export function createAiAgentTaskArtifact(taskId: string, artifact: Fields): Promise<TaskArtifact> {
  return cloudRequest(artifacts(taskId), { method: 'POST', body: artifact, reads: TaskArtifact });
}

export function getAiAgentTaskArtifacts(taskId: string): Promise<TaskArtifact[]> {
  return cloudRequest(artifacts(taskId), { reads: listOf(TaskArtifact) });
}

export function getAiAgentTaskArtifact(taskId: string, artifactId: string): Promise<TaskArtifact> {
  return cloudRequest(`${artifacts(taskId)}/${pathSegment(artifactId)}`, { reads: TaskArtifact });
}

/**
 * Sends the changes as they are with PUT; they aren't merged here with what the artifact held
 * before.
 */
export function updateAiAgentTaskArtifact(
  taskId: string,
  artifactId: string,
  changes: Fields,
): Promise<TaskArtifact> {
  return cloudRequest(`${artifacts(taskId)}/${pathSegment(artifactId)}`, {
    method: 'PUT',
    body: changes,
    reads: TaskArtifact,
  });
}

export function deleteAiAgentTaskArtifact(taskId: string, artifactId: string): Promise<unknown> {
  return cloudRequest(`${artifacts(taskId)}/${pathSegment(artifactId)}`, { method: 'DELETE' });
}

export function getAiAgentTaskHistory(taskId: string): Promise<TaskHistory> {
  return cloudRequest(`${one(taskId)}/history`, { reads: TaskHistory });
}

/** The whole thread of a task. */
export async function getAiAgentTaskHistoryWithSteps(
  taskId: string,
  { limit }: { limit?: number } = {},
): Promise<TaskHistoryWithSteps> {
  // Has to come first, as the ids of the follow-ups are known only from it. If it fails, the whole
  // call rejects.
  const history = await getAiAgentTaskHistory(taskId);
  // Reads the steps of all follow-ups at once and keeps their order. Each read handles its own
  // failure: if the second of three fails, three entries still come back, the second with no steps
  // and the reason in unread. So test unread before taking an empty list to mean that nothing was
  // done. The limit applies to each follow-up, not to the thread: three with a limit of 50 may
  // bring 150 steps.
  const follow_up_tasks = await Promise.all(
    history.follow_up_tasks.map((entry) =>
      getAiAgentTaskSteps(entry.task.id, { limit }).then(
        (steps) => ({ ...entry, steps }),
        (error) => ({ ...entry, steps: [], unread: thrownInWords(error) }),
      ),
    ),
  );
  return { ...history, follow_up_tasks };
}

/**
 * In bytes: 10 * 1024 * 1024 is 10,485,760.
 */
const MAX_TEXT = 10 * 1024 * 1024;

/** The text of a file that an artifact points at. */
export async function fetchFileContentFromUrl(
  url: string,
): Promise<{ content: string | null; error: string | null }> {
  // Whatever goes wrong in here ends as an error text, so one of content and error is null in each
  // result.
  try {
    const answer = await readWebFile(url, MAX_TEXT);
    // An answer that carries a status is a failed one and has no bytes to read.
    if ('status' in answer) {
      return { content: null, error: `HTTP error: ${answer.status} ${answer.statusText}` };
    }
    // A file that wasn't read whole is refused rather than shown cut off. The catch below turns
    // this into the returned error.
    if (!answer.whole) throw new CloudError('This file is too large to show. Download it instead.');
    // An empty file gives an empty string, so callers must compare content with null and not test
    // whether it is truthy. Bytes that aren't valid UTF-8 become replacement characters.
    return { content: answer.bytes.toString('utf8'), error: null };
  } catch (error) {
    // The fallback makes sure that a failure with an empty message still has an error text.
    return { content: null, error: messageOf(error) || 'Failed to fetch file' };
  }
}
