import { isRecord, textOf } from '@/common/daemon/json.pure';
import { isWorkflowActive, Workflow } from '@/common/records/workflow';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { lasting } from '@/quarn/daemon/cloud/lasting';
import type { Outbox } from '@/quarn/daemon/cloud/outbox';
import type { UpstreamOrder } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';

export interface ScheduledStart {
  workflowId: string;
  workflowName: string;
  triggerId: string;
}

/** Starts a workflow that is due: once, and as soon as its service takes it. */
export async function startOnSchedule(outbox: Outbox, start: ScheduledStart): Promise<void> {
  await handOver(outbox, `workflow ${start.workflowId}`, start).taken;
}

const handOver = lasting<ScheduledStart>('scheduled workflow', async (start, cloud) => {
  const { workflowId, workflowName, triggerId } = start;
  const workflow = upstreamPath('workflow', workflowId);
  const service = { absolute: true, base: workflowServiceUrl() };
  const request: UpstreamOrder = {
    path: `${workflow}/execute`,
    ...service,
    query: { wait: 'false', trigger: triggerId },
    body: {},
    changes: [{ kind: 'executions', of: { workflowId } }],
  };
  const known = await cloud.call({ path: workflow, ...service, reads: Workflow });
  // Another computer may have switched it off, or anybody while its service was away.
  if (known.ok && !isWorkflowActive(known.data)) return known;
  const result = known.ok
    ? await cloud.create(request, {
        list: `${workflow}/executions`,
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
