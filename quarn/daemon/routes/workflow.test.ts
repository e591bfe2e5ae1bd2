/*
 * Takes the daemon's workflow routes through a started test computer whose account, cloud and
 * daemon both tests share. The first test follows one workflow from its making to its deletion,
 * each step using ids that an earlier answer gave. The second makes its records through the
 * account's own page and then has a run of another project try to reach them.
 */
import { expect, test, vi } from 'vitest';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { startComputer } from '@/test/computer';

const { account, cloud, daemon } = await startComputer();
// The routes ask for the service's address on each call, so it is early enough to set it here,
// once `cloud.url` is known.
vi.stubEnv('BRIMLET_WORKFLOW_SERVICE_BASE_URL', cloud.url);

test('a workflow is made, drawn, run and deleted through the daemon', async () => {
  const { data: made } = (await daemon.post(`/v1/projects/${account.project}/workflows`, { name: 'Sum' }))
    .body;
  expect(made).toMatchObject({ project_id: account.project, status: 'DRAFT' });
  const at = `/v1/workflows/${made.id}`;
  const { data: node } = (await daemon.post(`${at}/nodes`, { name: 'Sum', node_type: 'code_javascript' }))
    .body;
  // The body posted to `execute` reaches the code as `input.body`: with `{ a: 2 }` it returns 2 +
  // 1 = 3.
  await daemon.patch(`/v1/workflows/nodes/${node.id}`, { parameters: { code: 'return input.body.a + 1;' } });
  const { data: run } = (await daemon.post(`${at}/execute?wait=true`, { a: 2 })).body;
  expect(run).toMatchObject({ status: 'success', output: 3 });
  const { data: nodes } = (await daemon.get(`/v1/executions/${run.id}?includeNodes=true`)).body;
  expect(nodes).toMatchObject([{ node_name: 'Sum', output: 3 }]);
  expect((await daemon.get(`/v1/workflows?project=${account.project}`)).body.data).toMatchObject([
    { id: made.id },
  ]);
  expect((await daemon.get('/v1/workflows/node-types/all?search=postgres')).body.data).toHaveLength(1);
  expect((await daemon.remove(at)).status).toBe(200);
  // The run above belonged to the deleted workflow, so the project's list of executions has to be
  // empty again.
  expect((await daemon.get(`/v1/projects/${account.project}/executions`)).body.data).toEqual([]);
});

test('an agent that works on another project reaches no part of a workflow', async () => {
  const { id } = await account.page('POST /workflow', { project_id: account.project, name: 'Ours' });
  const node = await account.page(`POST /workflow/${id}/nodes`, { name: 'Do', node_type: 'mapping' });
  const trigger = await account.page(`POST /workflow/${id}/triggers`, { type: 'schedule' });
  const run = await account.page(`POST /workflow/${id}/execute?wait=true`, {});
  // The cast stands for a whole run; what counts here is a project that differs from the
  // workflow's.
  activeRuns.set('theirs', { projectId: 'next-door', autonomy: 'auto' } as ActiveRun);
  const agent = daemon.as({ runId: 'theirs' });
  const answers = await Promise.all([
    agent.get(`/v1/workflows/${id}`),
    agent.post(`/v1/workflows/${id}/execute`, {}),
    agent.remove(`/v1/workflows/nodes/${node.id}`),
    agent.put(`/v1/workflows/triggers/${trigger.id}`, { enabled: false }),
    agent.get(`/v1/executions/${run.id}`),
    agent.get(`/v1/workflows?project=${account.project}`),
  ]);
  expect(answers.map(({ body }) => body.error?.code)).toEqual(answers.map(() => 'out_of_scope'));
});
