/*
 * Checks that work running on this computer ends when its task or step is stopped through the
 * cloud. Both tests share one computer and one `heedStopsElsewhere` loop, started before the first
 * test. The scripted agents say a word and then hang, so a run stays in `activeRuns` until
 * something stops it. Each test leaves that map empty, which the next one's size checks rely on.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { UpstreamClient } from '@/quarn/daemon/cloud/upstream';
import { activeRuns } from '@/quarn/daemon/runs/active-runs';
import { startComputer } from '@/test/computer';
import { fakeAgents, hang, say } from '@/test/fake-agents';
import { heedStopsElsewhere } from './stops-elsewhere';

const { cloud, home, account, daemon } = await startComputer();
const agents = fakeAgents();
const upstream = new UpstreamClient({
  getBridgeJwt: () => account.bridgeToken,
  getCoreApiUrl: () => cloud.url,
});
const heedNoMore = heedStopsElsewhere(upstream);
afterAll(() => {
  heedNoMore();
  agents.remove();
});

test('a cancelled task that is tried again goes on, and ends once anybody cancels it anew', async () => {
  agents.turn('claude', [say('Working.'), hang()]);
  const task = await account.page('POST /v1/ai-agent-tasks', {
    project_id: account.project,
    task: 'Sort my photos',
    is_primary: true,
    provider: 'local',
    skip_agent_call: true,
  });
  const at = `/v1/ai-agent-tasks/${task.id}`;
  const work = { prompt: 'Sort my photos', projectId: account.project, cwd: home, agentType: 'claude_code' };
  // Cancelled before it is run, so the cloud can still call it cancelled while the new run is
  // already at work.
  await account.page(`POST ${at}/cancel`);
  expect((await daemon.page.post(`/v1/tasks/${task.id}/run`, work)).body.data.started).toBe(true);
  const looks = () =>
    cloud.requests.list({ path: '/job-runs' }).filter(({ method }) => method === 'GET').length;
  const before = looks();
  // Two further looks, not one: a look may have been under way when `before` was counted. From 3,
  // it waits for 5.
  await vi.waitFor(() => expect(looks()).toBeGreaterThan(before + 1));
  expect(activeRuns.has(task.id)).toBe(true);
  await account.page(`POST ${at}/cancel`);
  await vi.waitFor(() => expect(activeRuns.size).toBe(0));
});

test('a step that is stopped elsewhere ends, and nothing else of its plan begins', async () => {
  agents.turn('claude', [say('Writing.'), hang()]);
  const plan = await account.computer('POST /project-tasks', { title: 'Blog' });
  const step = { parentTaskId: plan.id, role: 'web' };
  const first = await account.computer('POST /project-tasks', { ...step, title: 'Write' });
  // Waits for the first step, so it could only begin if the plan went on.
  await account.computer('POST /project-tasks', { ...step, title: 'Publish', dependsOn: [first.id] });
  await account.computer(`POST /project-tasks/${plan.id}/approval`, { decision: 'approved' });
  const place = { conversationId: plan.conversation_id, cwd: home };
  await daemon.page.post(`/v1/project-tasks/${plan.id}/dispatch`, place);
  await vi.waitFor(() => expect(activeRuns.has(first.id)).toBe(true));
  await account.page(`POST /project-tasks/${first.id}/stop`);
  await vi.waitFor(() => expect(activeRuns.size).toBe(0));
  await vi.waitFor(async () => {
    const { status, subtasks } = await account.computer(`GET /project-tasks/${plan.id}`);
    // The plan's own status comes first, then those of its two steps.
    expect([status, ...subtasks.map((one: { status: string }) => one.status)]).toEqual([
      'todo',
      'todo',
      'todo',
    ]);
  });
  // Looked at again once the statuses have settled, to catch a step begun in the meantime.
  expect(activeRuns.size).toBe(0);
});
