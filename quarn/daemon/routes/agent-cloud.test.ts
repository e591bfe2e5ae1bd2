/*
 * Checks the hosted-agent routes through a running daemon, comparing what a caller is answered
 * with what reached the cloud. The setup makes one agent and a second client in another project's
 * folder, and the tests share both, along with the cloud's request log and the faults that can be
 * put into it. Nothing clears the log between tests, so whoever reads it first notes where it
 * ends.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import * as activeConversation from '@/quarn/daemon/runs/active-conversation';
import { startComputer } from '@/test/computer';
import type { DaemonClient } from '@/test/daemon-client';

/** A hosted agent of a project, the app's pages, and a shell that stands in another project of the same account. */
const { home, cloud, account, daemon } = await startComputer();
let neighbour: DaemonClient;
let agent: string;

beforeAll(async () => {
  agent = (await account.page('POST /agent-cloud', { project_id: account.project, name: 'Ann' })).id;
  const { id } = await account.page('POST /projects', {
    name: 'Next door',
    organization_id: account.organization,
  });
  // The `.brimlet-project` file ties its folder to a project, so a client whose `cwd` is `near`
  // counts as working on the second project.
  mkdirSync(join(home, 'near'));
  writeFileSync(join(home, 'near/.brimlet-project'), JSON.stringify({ projectId: id }));
  neighbour = daemon.as({ cwd: join(home, 'near') });
});

/** What reached the cloud for a call of the app's own page, as "METHOD path" with query and body. */
async function relayed(method: string, path: string, body?: unknown) {
  // Marks the end of the log before the call, so that requests of the setup and of earlier cases
  // stay out of the result.
  const after = cloud.requests.list().at(-1)?.n;
  const answer = await daemon.daemon.requestSelf({ method, path: `/v1/agent-cloud${path}`, body });
  const calls = cloud.requests.list({ after });
  return {
    status: answer.status,
    calls: calls.map((one) => [`${one.method} ${one.path}`, one.query, one.body]),
  };
}
const named = (path: string) => `/quarn/agent-cloud${path}`;

test('passes on what is listed, for exactly one project', async () => {
  const P = account.project;
  const read = { project_id: P };
  // Each case holds the method, the path, and the query and body that the cloud must receive.
  // `limit` is expected for runs alone and `group_by` for usage alone, because only those routes
  // name them to `pinned`; `admin` is expected nowhere.
  const cases: [string, string, object?, object?][] = [
    ['GET', '', read],
    ['POST', '', {}, { name: 'x', project_id: P }],
    ['PATCH', `/${agent}`, {}, { name: 'x', project_id: P }],
    ['GET', `/${agent}/skills`, read],
    ['GET', '/runs', { ...read, limit: '30' }],
    ['GET', '/usage', { ...read, group_by: 'day' }],
    ['GET', '/catalog/models', {}],
    ['GET', '/channels', {}],
    ['POST', `/${agent}/triggers`, {}, { name: 'x', project_id: P }],
  ];
  for (const [method, path, query, body] of cases) {
    // The query names two projects and `query.get` takes the first, so P wins, and the `other` in
    // the body must be overwritten with it.
    const asked = `${path}?project_id=${P}&project_id=other&admin=1&limit=30&group_by=day`;
    const { status, calls } = await relayed(method, asked, body && { name: 'x', project_id: 'other' });
    expect([status < 300, calls]).toEqual([
      true,
      [[`${method} ${named(path)}`, query, body ?? expect.anything()]],
    ]);
  }
});

test.each([
  ['GET', '/x/billing'],
  ['GET', '/x/runs'],
  ['GET', '/runs/x/secrets'],
  ['DELETE', '/runs/x'],
  ['PATCH', '/x/publish/y'],
  ['GET', '/x/skills/setup'],
  ['DELETE', '/x'],
])('passes %s %s on to nobody', async (method, path) => {
  // The empty list matters as much as the 404: a refusal by the cloud itself would have left a
  // request in the log.
  expect(await relayed(method, `${path}?project_id=p`)).toEqual({ status: 404, calls: [] });
});

test('hands on the events of a run while it goes on, to those who work on its project', async () => {
  const started = await daemon.post(`/v1/agent-cloud/${agent}/runs`, {
    project_id: account.project,
    input: { message: 'Hello' },
  });
  expect(started.status).toBe(201);
  const { id } = started.body.data;
  const events = await daemon.get(`/v1/agent-cloud/runs/${id}/events`);
  expect(events.body).toMatch(/event: run.started[\s\S]+event: run.failed/);
  // Only the last path names a project, which is what `pinProject` compares with the caller's own.
  // The first two name none, so their refusal has to come from whose run it is.
  for (const path of [`runs/${id}/events`, `runs/${id}`, `${agent}/secrets?project_id=${account.project}`])
    expect((await neighbour.get(`/v1/agent-cloud/${path}`)).body.error?.code).toBe('out_of_scope');
});

test.each(['runs', 'test-runs'])(
  'what is refused at /%s for want of money leaves the owner the way out',
  async (path) => {
    // A new conversation for each path, so the exact lists below start out empty.
    const { id } = await account.page('POST /conversations', { projectId: account.project });
    activeConversation.setActive(id, account.project);
    const refuse = (status: number, code: string) =>
      cloud.faults.add({
        path: `*/${agent}/${path}`,
        status,
        times: 1,
        body: { message: 'No credit left.', error: { code, message: 'No credit left.' } },
      });
    const start = () =>
      daemon.post(`/v1/agent-cloud/${agent}/${path}`, {
        project_id: account.project,
        input: { message: 'x' },
      });
    // An ordinary failure comes first. The lists below must match in length too, so a record left
    // by this 500 would show up as a second entry.
    refuse(500, 'internal');
    await start();
    refuse(402, 'insufficient_credits');
    expect((await start()).body.error).toMatchObject({
      code: 'insufficient_credits',
      message: 'No credit left.',
    });
    // `startRun` doesn't wait for `recordCreditRefusal`, so the answer can be here before the
    // artifact is; hence the polling.
    await vi.waitFor(async () =>
      expect(await account.page(`GET /conversations/${id}/artifacts`)).toMatchObject([
        { kind: 'app_action', title: 'Add credits to continue Zeraz Urova', ref_id: account.project },
      ]),
    );
    expect((await account.page(`GET /conversations/${id}/steps`)).data).toMatchObject([
      { title: 'Zeraz Urova needs more credits', status: 'failed', error: 'No credit left.' },
    ]);
  },
);
