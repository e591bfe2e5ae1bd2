import { expect, test, vi } from 'vitest';
import { Outbox } from '@/quarn/daemon/cloud/outbox';
import type { Fault } from '@/stand-ins/cloud/faults';
import { startComputer } from '@/test/computer';
import { startOnSchedule } from './scheduled-start';

const { account, cloud, daemon } = await startComputer();
const { upstream, outbox } = daemon.daemon.parts;
vi.stubEnv('BRIMLET_WORKFLOW_SERVICE_BASE_URL', cloud.url);
const { id } = await account.page('POST /workflow', { project_id: account.project, name: 'Report' });
const trigger = await account.page(`POST /workflow/${id}/triggers`, { type: 'schedule' });
await account.page(`POST /workflow/${id}/activate`);
const due = { workflowId: id, workflowName: 'Report', triggerId: trigger.id };
const runs = () => account.page(`GET /workflow/${id}/executions`);

test.each<Omit<Fault, 'id' | 'path'>>([{ status: 503 }, { drop: true }, { drop: true, carriesOut: true }])(
  'a workflow that is due is started once although its service answers %o',
  async (fault) => {
    const before = (await runs()).length;
    cloud.faults.add({ ...fault, method: 'POST', path: `/workflow/${id}/execute`, times: 1 });
    await startOnSchedule(outbox, due);
    expect(await runs()).toHaveLength(before + 1);
  },
);

test('one that is gone is told by its name', async () => {
  const refused = vi.fn();
  await startOnSchedule(new Outbox(upstream, refused), { ...due, workflowId: 'gone' });
  expect(refused.mock.calls).toEqual([[expect.stringMatching('“Report” wasn’t started on its schedule: ')]]);
});

test('one that was switched off since this computer read its schedule isn’t started', async () => {
  const before = (await runs()).length;
  await account.page(`POST /workflow/${id}/deactivate`);
  await startOnSchedule(outbox, due);
  expect(await runs()).toHaveLength(before);
});
