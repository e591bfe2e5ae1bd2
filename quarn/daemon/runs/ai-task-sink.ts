import { extname } from 'node:path';
import type { Change } from '@/common/daemon/kinds';
import { type RunArtifactKind, type RunStepStatus, WRITTEN_DOCUMENT } from '@/common/steps/run-records';
import { type Handed, idOf, writeToCloud } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import { redact, redactValue } from '@/quarn/daemon/server/redact.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import { grantArtifactRead, usableArtifactPath } from './artifact-location';
import { isOpenStatus, type RunSink, settledStatus } from './run-sink';

export interface AiTaskSinkOptions {
  taskId: string;
  /** The first task of the thread, which keeps the agent's session for all that follow. */
  sessionTaskId?: string;
}

/**
 * Where an agent of this computer reports that works on one of the account's AI tasks. Those have no messages: what an
 * agent says is a finished step. Everything an agent wrote is masked, the words this app chose are not.
 */
export function makeAiAgentTaskSink(
  outbox: Outbox,
  { taskId, sessionTaskId = taskId }: AiTaskSinkOptions,
): RunSink {
  const openSteps = new Set<string>();

  const send = (method: 'POST' | 'PUT', body: unknown, ...parts: string[]): Handed => {
    const path = `/v1${upstreamPath('ai-agent-tasks', ...parts)}`;
    // What agents do comes many times a second, and only the task's own page shows it.
    const kind = parts.includes('steps') ? 'talk' : 'ai-tasks';
    const changes: Change[] = [{ kind, of: { taskId } }];
    if (parts.includes('artifacts')) changes.push({ kind: 'results' });
    return writeToCloud(outbox, `AI task ${taskId}`, { path, absolute: true, method, body, changes });
  };
  const addStep = (step: object) => idOf(send('POST', { category: 'local-agent', ...step }, taskId, 'steps'));

  return {
    // One that is tried again has failed until then.
    async onRunWait() {
      await send('PUT', { status: 'pending' }, taskId).answer;
    },

    async onRunStart() {
      await send('PUT', { status: 'in_progress' }, taskId).answer;
    },

    async createMessage({ sender, role, content }) {
      await addStep({
        name: sender || role,
        description: redact(content),
        status: 'completed',
        type: 'ai-message',
      });
    },

    async createStep({ type, title, status, agent, refType, refId, input, output }) {
      const sent = mapStepStatus(status);
      const id = await addStep({
        name: redact(title),
        status: sent,
        type: type === 'tool_call' ? 'tool-call' : type,
        results: redactValue(output),
        metadata: { agent, ref_type: refType, ref_id: refId, input: redactValue(input) },
      });
      if (id && isOpenStatus(sent)) openSteps.add(id);
      return id;
    },

    async patchStep(stepId, { status, output, error }) {
      const sent = mapStepStatus(status);
      if (!isOpenStatus(sent)) openSteps.delete(stepId);
      const errors = error ? { message: redact(error) } : undefined;
      const body = { status: sent, results: redactValue(output), errors };
      await send('PUT', body, taskId, 'steps', stepId).answer;
    },

    async createArtifact({ kind, location, title, localPath, url, description, refType }) {
      // There is no such file: a step tells what changed, or leads to what was written.
      if (refType === 'change_summary' || refType === WRITTEN_DOCUMENT) return;
      grantArtifactRead(localPath);
      const path = usableArtifactPath(localPath);
      const name = redact(title);
      const body = {
        name,
        // Needed for every artifact, also for one that lies nowhere any more.
        url: url ? redact(url) : path ? `file://${path}` : `file:///${encodeURIComponent(name)}`,
        type: mapArtifactType(kind),
        description: redact(description) || undefined,
        file_hosted_type: url ? 'external' : 'local',
        metadata: {
          kind,
          location,
          action_type: actionFor(kind),
          source: 'local_agent',
          declared: refType === 'agent_declared',
          file_extension: extname(path ?? '').slice(1) || undefined,
        },
      };
      await send('POST', body, taskId, 'artifacts').answer;
    },

    async setSession(agent, id) {
      await send('PUT', { metadata: { local_agent_session: { agent, id } } }, sessionTaskId).answer;
    },

    /** The steps first: whoever sees the task finished never finds one still at work. */
    async onRunEnd(outcome, errorMessage) {
      const left = [...openSteps];
      openSteps.clear();
      for (const stepId of left) send('PUT', { status: settledStatus(outcome) }, taskId, 'steps', stepId);
      const error_message = errorMessage ? redact(errorMessage) : undefined;
      await send('PUT', { status: outcome, error_message }, taskId).answer;
    },
  };
}

const KNOWN_STATUS: ReadonlySet<string> = new Set<RunStepStatus>([
  'pending',
  'in_progress',
  'completed',
  'failed',
  'cancelled',
]);

function mapStepStatus(status: string | undefined): string {
  if (status && KNOWN_STATUS.has(status)) return status;
  return status === 'skipped' ? 'cancelled' : 'completed';
}

/** The kinds that tasks know by the same name. */
const SHARED_KINDS: ReadonlySet<RunArtifactKind> = new Set<RunArtifactKind>([
  'pdf',
  'sheet',
  'pptx',
  'code',
  'image',
  'video',
  'audio',
  'document',
]);

function mapArtifactType(kind: RunArtifactKind): string {
  if (SHARED_KINDS.has(kind)) return kind;
  return kind === 'markdown' || kind === 'html' ? 'document' : 'other';
}

function actionFor(kind: RunArtifactKind): string {
  if (kind === 'folder') return 'open_folder';
  return kind === 'app' || kind === 'url' ? 'open_url' : 'open_file';
}
