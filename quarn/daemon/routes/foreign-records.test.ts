/*
 * Checks that a caller tied to one project, be it an agent's run or a shell in a folder, can't use
 * ids of another project, wherever a request may carry them. `beforeAll` fills two projects with a
 * record of each kind and sets up both callers for each. The cases are derived from `DAEMON_LINES`
 * while the module loads, before any record exists, so they hold just the kind, and `answerTo`
 * looks up the id when it sends. A second test checks that lists asked for without a project tell
 * nothing of the first one.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { DAEMON_LINES } from '@/common/daemon/routes';
import type { Named, RecordKind } from '@/common/daemon/routes/named';
import { NAMED_IN_PATHS } from '@/common/daemon/routes/named-in-paths';
import { otherSpelling } from '@/common/records/schema';
import { type ActiveRun, activeRuns } from '@/quarn/daemon/runs/active-runs';
import { createAsk } from '@/quarn/daemon/runs/agent-asks';
import { startComputer } from '@/test/computer';
import type { DaemonClient } from '@/test/daemon-client';

/** An agent at work on one project, and a shell in its folder, with the ids of a project of another organization. */
const { home, cloud, account, daemon } = await startComputer();
// Points the workflow service at the test cloud before `fill` makes workflows, nodes and triggers.
vi.stubEnv('BRIMLET_WORKFLOW_SERVICE_BASE_URL', cloud.url);
type Callers = Partial<Record<'run' | 'shell', DaemonClient>>;
/**
 * Empty until `beforeAll` has run, which is why the tests are given the names "run" and "shell"
 * and look the client up inside their bodies.
 */
const callers: Callers = {};
/** The same in the other project, which isn't the one that this computer is linked to. */
const elsewhere: Callers = {};
/**
 * Names every `RecordKind`, so `satisfies Records` in `fill` stops compiling when a new kind has
 * no record made for it.
 */
type Records = Record<RecordKind, string>;
const own: Partial<Records> = {};
const foreign: Partial<Records> = {};

/** One record of each kind. */
async function fill(records: Partial<Records>, projectId: string): Promise<void> {
  const { page, computer } = account;
  // Requests under `/quarn` go out as the computer, the others as the page. `projectId` comes
  // last, so a body can't override it. Some answers carry the new id under `step`.
  const make = async (request: string, body: object) => {
    const made = await (request.includes('/quarn') ? computer : page)(request, { ...body, projectId });
    return made.id ?? made.step?.id;
  };
  const task = await make('POST /quarn/project-tasks', { title: 'Shop' });
  // Having a parent makes this task a step; the attempt below needs its id.
  const step = await make('POST /quarn/project-tasks', { title: 'Page', parentTaskId: task });
  const attempt = await make(`POST /quarn/project-subtasks/${step}/runs`, {});
  await make(`POST /quarn/project-subtasks/runs/${attempt}/steps`, { type: 'edit', title: 'x' });
  const app = await make('POST /apps', { name: 'Shop', type: 'web' });
  const workflow = await make('POST /workflow', { name: 'Daily' });
  const hosted = await make('POST /quarn/agent-cloud', { name: 'Helper' });
  const connected = await page(`POST /projects/${projectId}/integrations/connect`, { toolkit: 'gmail' });
  const conversation = await make('POST /quarn/conversations', {});
  const message = `message in ${projectId}`;
  const channels = await page(`GET /projects/${projectId}/channels`);
  // The message is never created by a request: its id is known through this run alone. The run is
  // filed under the project's id, the same `runId` that `beforeAll` gives the agent's client.
  const run = { projectId, cwd: home, startedAt: 0, autonomy: 'ask', projectChannelMessageId: message };
  activeRuns.set(projectId, run as ActiveRun);
  Object.assign(records, {
    'ai-task': await make('POST /v1/ai-agent-tasks', { task: 'x', provider: 'local', skip_agent_call: true }),
    app,
    'app-folder': await make('PUT /quarn/app-folders', { webAppId: app, localPath: join(home, projectId) }),
    ask: createAsk({
      runKey: projectId,
      type: 'input',
      title: '?',
      message: '?',
      timeoutSeconds: 60,
      projectId,
    }).ask.id,
    card: await make('POST /quarn/work-items', { title: 'Card' }),
    channel: channels[0].id,
    connection: connected.connection_id,
    conversation,
    goal: await make('POST /quarn/project-goals', { title: 'Open', phases: [{ name: 'One' }] }),
    'hosted-agent': hosted,
    'hosted-run': await make(`POST /quarn/agent-cloud/${hosted}/runs`, { input: { message: 'x' } }),
    job: await make('POST /quarn/job-runs', { runKey: projectId, conversationId: conversation }),
    message,
    'step-attempt': attempt,
    task,
    workflow,
    'workflow-node': await make(`POST /workflow/${workflow}/nodes`, { node_type: 'mapping', name: 'Start' }),
    'workflow-run': await make(`POST /workflow/${workflow}/execute`, {}),
    'workflow-trigger': await make(`POST /workflow/${workflow}/triggers`, { type: 'WEBHOOK', name: 'x' }),
  } satisfies Records);
}

beforeAll(async () => {
  const { page, project } = account;
  // The second project lies in an organization of its own, so the two share neither project nor
  // organization.
  const organization_id = (await page('POST /organizations', { name: 'Second' })).id;
  await fill(own, project);
  const other = (await page('POST /projects', { name: 'Elsewhere', organization_id })).id;
  await fill(foreign, other);
  for (const [projectId, who] of [
    [project, callers],
    [other, elsewhere],
  ] as const) {
    const cwd = join(home, `in ${projectId}`);
    mkdirSync(cwd);
    // A shell has no run to go by; this file in its folder says which project it belongs to.
    writeFileSync(join(cwd, '.brimlet-project'), JSON.stringify({ projectId }));
    who.run = daemon.as({ runId: projectId });
    who.shell = daemon.as({ cwd });
  }
});

/** A request in which one place names a foreign record; everywhere else the caller's own stand. */
interface Case {
  line: string;
  /** A field, or the way to the id in the path. */
  place: string;
  kind: RecordKind;
}

/**
 * Typed as `Named` so that `answerTo` can look up a way that it has pieced together from a
 * template.
 */
const inPaths: Named = NAMED_IN_PATHS;
const CASES = Object.entries(DAEMON_LINES).flatMap(([line, { named }]): Case[] => {
  const path = line.slice(line.indexOf(' ') + 1);
  // The slash added to both sides makes whole segments match: `/apps/:appId` fits
  // `/apps/:appId/evals/run`, while `/app` wouldn't.
  const addressed = Object.entries(inPaths).filter(([way]) => `${path}/`.startsWith(`${way}/`));
  // Each field is tried as written and in its other spelling, part by part where the name has
  // dots, since a check that knew one spelling could be passed with the other.
  const fields = Object.entries<RecordKind | null>(named).flatMap(([field, kind]) =>
    [field, field.split('.').map(otherSpelling).join('.')].map((place) => [place, kind] as const),
  );
  // A field whose kind is null names no record and gives no case.
  return [...addressed, ...fields].flatMap(([place, kind]) => (kind ? [{ line, place, kind }] : []));
});

/** What becomes of it. */
async function answerTo(caller: DaemonClient, { line, place, kind }: Case): Promise<string> {
  const [method = '', template = ''] = line.split(' ');
  const id = foreign[kind] ?? '';
  const path = template.replace(/:(\w+)/g, (part, name, at) => {
    // The template up to and including this parameter: for `:appId` in `/apps/:appId/evals/run` it
    // is `/apps/:appId`, the form in which `inPaths` lists it.
    const way = template.slice(0, at + part.length);
    const ownKind = inPaths[way];
    // The foreign id goes to the tested place alone. Other parameters get the caller's own project
    // or record, or "x" where no kind is known, so that a refusal can be put down to that one
    // place.
    const filled = way === place ? id : name === 'projectId' ? account.project : ownKind && own[ownKind];
    return encodeURIComponent(filled || 'x');
  });
  const isAsked = method === 'GET' || method === 'DELETE';
  // GET and DELETE carry fields in the query. A place that starts with a slash is already in the
  // path.
  const query = isAsked && !place.startsWith('/') ? `?${new URLSearchParams({ [place]: id })}` : '';
  // Built from the inside out, with a list at each level: `a.b` becomes `{ a: [{ b: [id] }] }`.
  // The check thus has to find ids within nested lists too.
  const body = place.split('.').reduceRight<unknown>((value, name) => ({ [name]: [value] }), id);
  const { get, post, put, patch, remove } = caller;
  const send = { GET: get, POST: post, PUT: put, PATCH: patch, DELETE: remove }[method]!;
  const { status, body: answer } = await send(`/v1${path}${query}`, body);
  return `${status} ${answer.error?.code}`;
}

test.each(['run', 'shell'] as const)(
  'no id leads a %s into another project, wherever it stands',
  async (who) => {
    // Without this, an empty list of cases would pass the test below unnoticed.
    expect(CASES.length).toBeGreaterThan(300);
    const letIn = await Promise.all(
      CASES.map(async (one) => ({ ...one, answer: await answerTo(callers[who]!, one) })),
    );
    // Any other answer counts as let in, a 400 or 404 included, and the failure shows the line and
    // place concerned.
    expect(letIn.filter(({ answer }) => answer !== '403 out_of_scope')).toEqual([]);
  },
);

test.each(['run', 'shell'] as const)('a %s that names no project means its own', async (who) => {
  const { get, post } = elsewhere[who]!;
  const goal = await post('/v1/project-goals', { title: 'Grow' });
  expect(goal.body.data.project_id).not.toBe(account.project);
  await account.computer(`PATCH /quarn/project-goals/${own.goal}`, { status: 'working' });
  // Who is signed in is the same everywhere.
  const lists = Object.keys(DAEMON_LINES).filter((line) => /^GET \/(?!whoami)[\w-/]+$/.test(line));
  // `fill` gave both projects a task and an app called "Shop", so a search that reached across
  // projects would have something to find.
  const told = await Promise.all(
    lists.map(async (line) => ({ line, ...(await get(`/v1${line.slice(4)}?q=Shop`)) })),
  );
  const ofOthers = [account.project, ...Object.values(own)];
  // Looks for the id in quotes, as a whole value, so one that is merely part of a longer text
  // doesn't count.
  const tells = ({ body }: { body: unknown }) =>
    ofOthers.some((id) => JSON.stringify(body).includes(`"${id}"`));
  expect(told.filter(tells)).toEqual([]);
});
