import { setTimeout as sleep } from 'node:timers/promises';
import type { BridgeConfig } from '@/common/bridge/bridge-types';
import { isRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { BridgeDevice } from '@/common/records/bridge-device';
import { Project } from '@/common/records/project';
import { listOf } from '@/common/records/schema';
import { isWorkflowActive, Workflow, WorkflowExecution } from '@/common/records/workflow';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { lasting } from '@/quarn/daemon/cloud/lasting';
import { mustWait, type Outbox } from '@/quarn/daemon/cloud/outbox';
import type { UpstreamLike, UpstreamOrder } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';

export interface ScheduledStart {
  workflowId: string;
  workflowName: string;
  triggerId: string;
  /** The time on its schedule, which is the same on all computers. */
  due: string;
}

/** This computer, as the cloud knows it. */
type Computer = Partial<Pick<BridgeConfig, 'userId' | 'projectId' | 'bridgeDeviceId'>>;

/** By then the computer before has started what is due, also when its clock is some seconds behind. */
const TURN_MS = 10_000;
const QUESTION_MS = 5_000;

/**
 * All computers that have a project open know its schedules. They take turns, so that each sees what those before it have
 * started: first those of the project's owner, then those of colleagues. Where the others can't be found out, none is waited
 * for.
 */
export async function untilOwnTurn(
  upstream: Pick<UpstreamLike, 'call'>,
  { userId = '', projectId = '', bridgeDeviceId }: Computer = {},
): Promise<void> {
  const signal = AbortSignal.timeout(QUESTION_MS);
  const [{ data: computers = [] }, { data: project }] = await Promise.all([
    upstream.call({
      path: upstreamPath('bridge', 'devices', 'user', userId, 'project', projectId),
      absolute: true,
      reads: listOf(BridgeDevice),
      signal,
    }),
    upstream.call({ path: upstreamPath('projects', projectId), reads: Project, signal }),
  ]);
  const own = computers.find(({ id, deviceId }) => id === bridgeDeviceId || deviceId === bridgeDeviceId);
  if (!own) return;
  // The others don't wait for one that seems to be away.
  const before = computers.filter(
    ({ id, connected }) => connected && id !== own.id && (!own.connected || id < own.id),
  );
  // After an outage the cloud may see none of them yet. Then chance keeps them apart.
  const apart = own.connected || computers.length === 1 ? 0 : Math.random();
  // Nobody sees the computers of colleagues: chance keeps these apart, too.
  const isColleagues = Boolean(project?.user_id) && project?.user_id !== userId;
  const turns = before.length + apart + (isColleagues ? 1 + Math.random() : 0);
  if (turns > 0) await sleep(turns * TURN_MS, undefined, { ref: false });
}

/** Starts a workflow that is due: once, and as soon as its service takes it. False when it is refused. */
export async function startOnSchedule(
  outbox: Outbox,
  start: ScheduledStart,
  { userId, projectId, bridgeDeviceId }: Computer = {},
): Promise<boolean> {
  const computer = { userId, projectId, bridgeDeviceId };
  const { ok } = await handOver(outbox, `workflow ${start.workflowId}`, { ...start, computer }).taken;
  return ok;
}

type Errand = ScheduledStart & { computer?: Computer };

const handOver = lasting<Errand>('scheduled workflow', async (start, cloud) => {
  const { workflowId, workflowName, triggerId, due, computer } = start;
  const workflow = upstreamPath('workflow', workflowId);
  const service = { absolute: true, base: workflowServiceUrl() };
  const request: UpstreamOrder = {
    path: `${workflow}/execute`,
    ...service,
    query: { wait: 'false', trigger: triggerId },
    // By this other computers know it.
    body: { trigger: triggerId, due },
    changes: [{ kind: 'executions', of: { workflowId } }],
  };
  if (cloud.hadToWait()) {
    // All computers find the service back at the same moment.
    const back = await cloud.call({ path: workflow, ...service });
    if (mustWait(back)) return back;
    await untilOwnTurn(cloud, computer);
  }
  const list = `${workflow}/executions`;
  const [known, runs] = await Promise.all([
    cloud.call({ path: workflow, ...service, reads: Workflow }),
    cloud.call({ path: list, ...service, reads: listOf(WorkflowExecution) }),
  ]);
  // Another computer may have switched it off, or anybody while its service was away.
  if (known.ok && !isWorkflowActive(known.data)) return known;
  const begun = runs.data?.find(({ input }) => {
    const started = recordOf(input);
    return due && started.due === due && started.trigger === triggerId;
  });
  if (begun) return { ok: true, status: 200, data: begun };
  const result = known.ok
    ? await cloud.create(request, {
        list,
        shown: { trigger_type: 'schedule' },
        isOnce: true,
      })
    : known;
  const problem = result.ok ? isRecord(result.data) && textOf(result.data.error) : result.errorMessage;
  if (!problem) return result;
  const errorMessage = `“${workflowName}” wasn’t started on its schedule: ${problem}`;
  // Of a record whose place is gone nobody hears. On a schedule, somebody counts.
  const status = result.status === 404 ? 422 : result.status;
  return { ok: false, status, errorCode: 'upstream_error', errorMessage };
});
