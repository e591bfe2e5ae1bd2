/*
 * Starts a cloud on a free port with a temporary folder, signs up two accounts and lets the first
 * make records of many kinds. The requests come from the route table itself: wildcards in a path
 * are filled with the first account's ids, and the second account sends the result and must be
 * turned away. A new route with a wildcard is therefore tried without a change here, unless COMMON
 * matches it. The tests share the cloud, both accounts and `ids`, which are filled before they
 * run.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Cloud } from './cloud';
import { type RunningCloud, startCloud } from './index';
import { families } from './routes';
import { signUpComputer, type TestAccount } from './test-account';

/** Nobody reaches what belongs to another account, whatever route they take to its id. */

const dataFolder = mkdtempSync(join(tmpdir(), 'cloud-isolation-'));
let cloud: RunningCloud;
let owner: TestAccount;
let stranger: TestAccount;
/** The owner's records, by the name that paths give them. */
const ids: Record<string, string> = {};

beforeAll(async () => {
  cloud = await startCloud({ port: 0, dataFolder, testing: true, env: {} });
  owner = await signUpComputer(cloud.url, 'owner@example.com');
  stranger = await signUpComputer(cloud.url, 'stranger@example.com');
  const { computer, page, project } = owner;
  // Keeps the new record's id under the wildcard's name. Order matters among the calls below: a
  // run needs `ids.projectTask` and a request needs `ids.aiTask`, so those two are made first.
  const make = async (name: string, path: string, body: object) => {
    ids[name] = (await computer(`POST ${path}`, body)).id;
  };
  Object.assign(ids, {
    user: owner.user,
    organization: owner.organization,
    project,
    device: owner.login.device.id,
  });
  ids.channel = (await page(`GET /projects/${project}/channels`))[0].id;
  await make('conversation', '/conversations', {});
  await make('projectTask', '/project-tasks', { title: 'Secret' });
  await make('run', `/project-subtasks/${ids.projectTask}/runs`, {});
  await make('aiTask', '/v1/ai-agent-tasks', { task: 'Secret', skip_agent_call: true });
  await make('goal', '/project-goals', { title: 'Secret' });
  await make('app', '/apps', { type: 'worker', name: 'Secret' });
  await make('message', `/project-channels/${ids.channel}/messages`, { content: 'Secret' });
  await make('job', '/job-runs', { runKey: 'secret' });
  await make('agent', '/employee-ai-agents', { name: 'Secret' });
  await make('request', '/v1/ai-requests', { task_id: ids.aiTask, type: 'input', title: 'Secret' });
});
afterAll(async () => {
  await cloud.close();
  rmSync(dataFolder, { recursive: true });
});

/** Which of the owner's records a wildcard means, where its name alone doesn't say. */
function idFor(name: string, path: string): string {
  // Two kinds of record share the name `task`. Below `/v1/ai-` it gets the id made at
  // `/v1/ai-agent-tasks`, elsewhere the one made at `/project-tasks`.
  if (name === 'task') return path.startsWith('/v1/ai-') ? ids.aiTask! : ids.projectTask!;
  if (name === 'run' && path.startsWith('/job-runs')) return ids.job!;
  // A name without an entry gets the message's id, so the request still carries an id that exists
  // and belongs to the owner.
  return ids[name] ?? ids.message!;
}

/** Catalogues that are the same for everybody, and what the sender's own account answers for. */
const COMMON =
  /^\/(auth|desktop-auth|manifests|waitpoints|uploads|connect|share|hooks|webhooks|local-agents|v1\/skills-registry|v1\/ai-agent-tasks\/workflow-execution)\//;

test('no route gives another account what an id stands for', async () => {
  // Only the keys of the tables are read and no handler is called, so an object with nothing but
  // `testing` can pass for a cloud.
  const keys = families({ testing: false } as Cloud).flatMap(Object.keys);
  const requests = keys.flatMap((key) => {
    const [method, marked] = key.split(' ') as [string, string];
    // A letter Q or C may stand before the path and is no part of it. Q also puts the path below
    // `/quarn`: `GET Q/apps/:app` would be sent as `GET /quarn/apps/` and the app's id.
    const path = marked.replace(/^[QC]/, '');
    if (!path.includes(':') || COMMON.test(path)) return [];
    const named = path.replace(/:(\w+)/g, (_, name: string) => idFor(name, path));
    return { key, method, request: `${method} ${marked.startsWith('Q') ? '/quarn' : ''}${named}` };
  });
  // Without this, a change in how keys are written could leave the list empty, and the test would
  // pass having tried nothing.
  expect(requests.length).toBeGreaterThan(100);
  const leaks: string[] = [];
  for (const { key, method, request } of requests) {
    // A refusal arrives as an error whose message starts with the status, which parseInt reads.
    // Success of whatever kind counts as 200. A message without a leading number gives NaN, which
    // lands among the leaks too.
    const status = await stranger.computer(request, method === 'GET' ? undefined : {}).then(
      () => 200,
      (error: Error) => Number.parseInt(error.message, 10),
    );
    // A request may be refused for what it lacks before anybody looks for the record.
    if (status !== 404 && status !== 400) leaks.push(`${key}: ${status}`);
  }
  expect(leaks).toEqual([]);
});

// The test above fills wildcards in paths only. Here the project's id travels in the query, so
// these requests are written out.
test.each([
  'GET /quarn/project-tasks?project=',
  'GET /quarn/agent-config?projectId=',
  'GET /quarn/apps?project=',
  'GET /v1/sub-agents?project_id=',
])('%s another account', async (request) => {
  await expect(stranger.computer(`${request}${owner.project}`)).rejects.toThrow('404');
});
