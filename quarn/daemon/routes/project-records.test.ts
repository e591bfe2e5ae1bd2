/*
 * Sends requests to a daemon and checks which cloud path each one ends in, who is refused, and how
 * task changes and app rows are read. The setup before the tests makes two more projects with
 * marked folders, a run and the account's own records, and leaves the ids in a shared table. Later
 * tests read that state in order: the listing of apps next door is empty only because an earlier
 * test removed the app it had made there. The last two blocks call plain functions and need none
 * of it.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { AppRecord } from '@/common/records/app';
import { readAs } from '@/common/records/schema';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { startComputer } from '@/test/computer';
import type { DaemonClient } from '@/test/daemon-client';
import { acceptedParentTaskId } from './project-tasks';
import { taskMutationEvent } from './task-changes';

/** A project's records, the app's own pages, a shell of another organization, and a run on the project next door. */
const { home, cloud, account, daemon } = await startComputer();
/**
 * Order counts: first the shell in the other organization's folder, then the run 'theirs', which a
 * later test takes by its index.
 */
let strangers: DaemonClient[];
let neighbour: DaemonClient;
/**
 * Filled during setup. The test tables are built before that, so they hold placeholders such as
 * :task instead of ids.
 */
const ids: Record<string, string> = {};

beforeAll(async () => {
  const organization_id = (await account.page('POST /organizations', { name: 'Second' })).id;
  const projectIn = async (organization: string, name: string) =>
    (await account.page('POST /projects', { name, organization_id: organization })).id;
  // One project lies in a second organization, the other in the account's own, so a refusal for
  // the latter shows that sharing an organization isn't enough.
  const [far, near] = [
    await projectIn(organization_id, 'Elsewhere'),
    await projectIn(account.organization, 'Next door'),
  ];
  for (const projectId of [far, near]) {
    mkdirSync(join(home, projectId));
    // The marker ties a folder to its project; a shell is known by the folder it stands in.
    writeFileSync(join(home, projectId, '.brimlet-project'), JSON.stringify({ projectId }));
  }
  // This run works in the home folder, so its project is given by projectId and not by a marked
  // folder. The entry stays for the whole file.
  activeRuns.set('theirs', { projectId: near, cwd: home, startedAt: 0, autonomy: 'auto' } as ActiveRun);
  strangers = [daemon.as({ cwd: join(home, far) }), daemon.as({ runId: 'theirs' })];
  neighbour = daemon.as({ cwd: join(home, near) });

  const { computer, project } = account;
  // Each record needs the one before it: the step names the task, the run its step, and the
  // artifact its run.
  ids.task = (await computer('POST /quarn/project-tasks', { title: 'Shop' })).id;
  ids.step = (await computer('POST /quarn/project-tasks', { title: 'Page', parentTaskId: ids.task })).id;
  ids.run = (await computer(`POST /quarn/project-subtasks/${ids.step}/runs`, {})).id;
  await computer(`POST /quarn/project-subtasks/runs/${ids.run}/artifacts`, { kind: 'report', promote: true });
  ids.goal = (await computer('POST /quarn/project-goals', { title: 'Open', phases: [{ name: 'One' }] })).id;
  ids.app = (await computer('POST /quarn/apps', { projectId: project, type: 'web', name: 'Shop' })).id;
});

/**
 * Puts the created id in place of each :name; a name without an id just loses its colon.
 */
const fill = (path: string) => path.replace(/:(\w+)/g, (_, name: string) => ids[name] ?? name);

test.each<[asked: string, reached: string, query?: object]>([
  ['GET project-artifacts?limit=5', 'GET project-subtasks/project/artifacts', { limit: '5' }],
  ['GET project-subtasks/:step/runs?runId=:run&x=1', 'GET project-subtasks/:step/runs', { runId: ':run' }],
  ['GET project-subtask-runs/:run/steps', 'GET project-subtasks/runs/:run/steps'],
  [
    'GET project-tasks/:task/artifacts?scope=all',
    'GET project-subtasks/tasks/:task/artifacts',
    { scope: 'all' },
  ],
  [
    'GET project-tasks/:task/activity?limit=40&afterSeq=512',
    'GET project-subtasks/tasks/:task/activity',
    { limit: '40', afterSeq: '512' },
  ],
  ['GET project-tasks/:task/activity', 'GET project-subtasks/tasks/:task/activity', {}],
  ['POST project-tasks/:task/send-back', 'POST project-subtasks/tasks/:task/send-back'],
  ['GET project-goals/active?limit=5', 'GET project-goals/active', { limit: '5' }],
  ['GET project-goals/:goal/evidence', 'GET project-goals/:goal/evidence'],
  ['GET project-goals/:goal/anything', 'GET project-goals/:goal'],
  [
    'GET project-activity?projectId=p&days=7&limit=20&offset=40',
    'GET project-activity',
    { projectId: 'p', days: '7', limit: '20', offset: '40' },
  ],
  ['GET app-types', 'GET app-types'],
])('%s reaches the cloud as it was meant', async (asked, reached, query = {}) => {
  const [method = '', path = ''] = fill(asked).split(' ');
  // Marks the last request the cloud has seen, so that the calls made during setup or by earlier
  // rows aren't counted.
  const after = cloud.requests.list().at(-1)?.n;
  await daemon.daemon.requestSelf({ method, path: `/v1/${path}`, ...(method === 'POST' && { body: {} }) });
  const calls = cloud.requests.list({ after }).map((one) => [`${one.method} ${one.path}`, one.query]);
  const expected = Object.entries(query).map(([name, value]) => [name, fill(value as string)]);
  // Both sides are whole lists, so a second cloud call fails the row, as does a parameter that
  // should have been dropped: x=1 is asked, but only runId may arrive. The replaced space turns
  // 'GET app-types' into 'GET /quarn/app-types'.
  expect(calls).toEqual([[fill(reached).replace(' ', ' /quarn/'), Object.fromEntries(expected)]]);
});

test.each([
  'GET project-tasks/:task',
  'PATCH project-tasks/:task',
  'POST project-tasks/:step/stop',
  'POST project-tasks/:task/dispatch',
  'GET project-tasks/:task/runs',
  'POST project-subtasks/:step/reopen',
  'GET project-subtask-runs/:run/artifacts',
  'PATCH project-subtask-artifacts/x/promotion',
  'GET project-goals/:goal',
  'PATCH project-goals/:goal',
  'DELETE apps/:app',
])('%s is closed to whoever works elsewhere', async (asked) => {
  const [method = '', path = ''] = fill(asked).split(' ');
  // The method is called on this small table and not on the client, so the client's methods can't
  // depend on their receiver.
  const send = (client: DaemonClient) =>
    ({ GET: client.get, POST: client.post, PATCH: client.patch, DELETE: client.remove })[method]!(
      `/v1/${path}`,
    );
  const answers = await Promise.all(strangers.map(send));
  expect(answers.map(({ status, body }) => [status, body.error?.code])).toEqual([
    [403, 'out_of_scope'],
    [403, 'out_of_scope'],
  ]);
});

test('a folder of another project is closed to a run, whichever way it is named', async () => {
  // Here the account's own project is the foreign one, since the run belongs next door.
  const [project, theirs] = [account.project, join(home, 'ours')];
  mkdirSync(theirs);
  writeFileSync(join(theirs, '.brimlet-project'), JSON.stringify({ projectId: project }));
  const run = strangers[1]!;
  const near = activeRuns.get('theirs')!.projectId!;
  // A real app of the run's own project leaves the folder as the only thing out of scope in the
  // two app-folder requests.
  const { id: webAppId } = await account.page('POST /apps', { name: 'Next', type: 'web', projectId: near });
  const app = { projectId: near, webAppId, localPath: theirs };
  const answers = await Promise.all([
    run.post('/v1/skills/pack', { projectDir: theirs }),
    run.get(`/v1/skills?projectDir=${theirs}`),
    run.get(`/v1/projects/${near}/git/status?cwd=${theirs}`),
    run.post(`/v1/projects/${near}/git/push`, { cwd: theirs }),
    run.post('/v1/app-folders/prepare', { ...app, adoptExisting: true }),
    run.put('/v1/app-folders', app),
    run.post(`/v1/projects/${near}/creative/preview`, { kind: 'video-editings', workspacePath: theirs }),
    run.post('/v1/verify', { cwd: theirs }),
  ]);
  // The expected list is as long as the answers, so a request added above is checked too. A
  // success carries no error code and fails.
  expect(answers.map(({ body }) => body.error?.code)).toEqual(answers.map(() => 'out_of_scope'));
  // The next test expects no apps next door.
  await account.page(`DELETE /apps/${webAppId}`);
  // Nobody is asked about a pack: it goes into no folder without a marker, and from no shell into the one next door.
  const packs = [run.post('/v1/skills/pack', { projectDir: home })];
  packs.push(neighbour.post('/v1/skills/pack', { projectDir: theirs }));
  expect((await Promise.all(packs)).map(({ body }) => body.error?.code)).toEqual([
    'folder_unavailable',
    'folder_unavailable',
  ]);
});

test('a shell sees the board and the apps of the project it stands in, and reaches those next door', async () => {
  expect((await neighbour.get('/v1/project-tasks')).body.data).toEqual([]);
  expect((await neighbour.get('/v1/apps')).body.data).toEqual([]);
  // Listing is bound to the shell's project, but an app of a neighbouring project can be read by
  // its id.
  expect((await neighbour.get(`/v1/apps/${ids.app}`)).body.data).toMatchObject({ name: 'Shop', type: 'web' });
  // Arrays must match in length here, so this also says that there is exactly one app.
  expect((await daemon.get('/v1/apps')).body.data).toMatchObject([{ id: ids.app, status: 'not_deployed' }]);
  expect((await daemon.post('/v1/app-types')).status).toBe(404);
});

test('an agent can’t give a step one of the dearest models, its owner can', async () => {
  const step = { title: 'Page', parentTaskId: ids.task, agentModelOverride: 'anthropic/claude-fable-5' };
  // The run is on the task's own project, so the refusal can only come from the model and not from
  // the scope.
  activeRuns.set('ours', { projectId: account.project, cwd: home, startedAt: 0 } as ActiveRun);
  const refused = await daemon.as({ runId: 'ours' }).post('/v1/project-tasks', step);
  expect([refused.status, refused.body.error.message]).toEqual([
    400,
    expect.stringContaining('Pick another'),
  ]);
  // The same fields without a run pass, because the model is looked at only when a run is calling.
  expect((await daemon.post('/v1/project-tasks', step)).body.data.agent_model_override).toMatch(/fable/);
});

test('tells who is to hear of a change, and what work an acceptance ends', () => {
  const step = { id: 's', project_id: 'p', parent_task_id: 't' };
  // What the row says wins over the id asked for and the fallback project: 's' over 'x', 'p' over
  // 'q'. Without a row those two are used, and with no id at all there is no event.
  expect(taskMutationEvent('x', step, 'q')).toEqual({ taskId: 's', parentTaskId: 't', projectId: 'p' });
  expect(taskMutationEvent('SHO-1', undefined, 'q')).toEqual({ taskId: 'SHO-1', projectId: 'q' });
  expect(taskMutationEvent(undefined, {}, 'q')).toBeNull();
  // Only an accepted row without a parent gives an id. A null here keeps a move from ending any
  // runs.
  expect([
    acceptedParentTaskId('accepted', { id: 't', parent_task_id: null }),
    acceptedParentTaskId('accepted', step),
    acceptedParentTaskId('ready', { id: 't' }),
    acceptedParentTaskId('accepted', undefined),
  ]).toEqual(['t', null, null, null]);
});

// A live web app is 'previewed' with just a preview address and 'live' once it has a production
// one, while live mobile and worker apps are 'published'. A deployment status goes before the
// plain status, so 'building' beats 'active'. A missing or unknown type is read as 'web'.
test.each([
  [{ type: 'web', status: 'active', preview_url: 'u' }, 'web', 'not_deployed', { kind: 'url', url: 'u' }],
  [{ deployment_status: 'live', preview_url: 'u' }, 'web', 'previewed', { kind: 'url', status: 'live' }],
  [{ preview_url: '', preview_deployment_url: 'u' }, 'web', 'not_deployed', { kind: 'url', url: 'u' }],
  [{ type: 'mobile', deployment_status: 'live' }, 'mobile', 'published', { kind: 'artifact' }],
  [{ type: 'worker', deployment_status: 'live' }, 'worker', 'published', { kind: 'schedule' }],
  [
    { deployment_status: 'live', preview_url: 'u', production_url: 'p' },
    'web',
    'live',
    { kind: 'url', url: 'u' },
  ],
  [
    { type: 'api', framework: 'fastapi', deployment_status: 'building', status: 'active' },
    'api',
    'building',
    {},
  ],
  [{ type: 'api-python', status: 'Crashed' }, 'api', 'error', { kind: 'endpoint' }],
  [{ type: 'quantum-thing', status: 'build-ready' }, 'web', 'build_ready', { kind: 'none' }],
  [
    { type: 'cron', preview: { screenshot_url: 's' } },
    'cron',
    'not_deployed',
    { kind: 'none', screenshotUrl: 's' },
  ],
])('reads the app %o', (row, type, status, preview) => {
  // No row has a name, so each gets the default one. The match is partial: the empty preview of
  // the 'fastapi' row leaves its contents open.
  expect(readAs(AppRecord, { id: 'a', ...row })).toMatchObject({
    name: 'Untitled app',
    type,
    status,
    preview,
  });
});
