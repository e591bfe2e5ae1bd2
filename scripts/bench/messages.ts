/*
 * Times how long a message takes until its agent process runs. A small shell script named claude
 * takes the agent's place: it leaves an empty file named after the run, and `Turns.begin` waits
 * for that file. `besideApps` compares a project with 20 apps to one without any, and `atOnce`
 * starts 30 turns together in the large project. A turn has to be over before the same
 * conversation begins another, which is what `end` waits for.
 */
import { chmodSync, existsSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { ApiFetchRequest, ApiFetchResult } from '@/common/daemon/envelope';
import type { TestAccount } from '@/stand-ins/cloud/test-account';
import { type DrivenApp, startApp } from '@/test/app-driver';
import type { Figure } from './daemon';
import { heavyProject } from './heavy-project';

const APPS = 20;
const ROUNDS = 7;
const MANY = 30;
/** What was written within the last seconds is always looked at. */
const SETTLED_MS = 3_000;

interface WindowApis {
  quarnApi: { fetch(request: ApiFetchRequest): Promise<ApiFetchResult> };
}

/** How soon an agent hears what its owner wrote: beside many apps that nobody touched, and among many others. */
export async function measureMessages(): Promise<Figure[]> {
  const tools = mkdtempSync(join(tmpdir(), 'bench-agents-'));
  const agent = join(tools, 'claude');
  // `: >` creates an empty file without starting another program. `begin` looks for it under the
  // conversation's id, so it relies on the run's id being the same.
  const noteStart = `: > "${tools}/$BRIMLET_RUN_ID"`;
  // A call whose first argument begins with `--` gets a version and ends. Any other leaves its
  // note and becomes a sleep of ten minutes; `exec` puts that in the shell's place, so there is
  // one process and not two.
  writeFileSync(
    agent,
    `#!/bin/sh\ncase "$1" in --*) echo 2.1.358;; *) ${noteStart}; exec sleep 600;; esac\n`,
  );
  // A file written this way can't be executed yet, and the app has to run it.
  chmodSync(agent, 0o755);
  const app = await startApp({ path: [tools] });
  try {
    const account = await heavyProject(app);
    const turns = new Turns(app, tools);
    const figures = [await besideApps(account, turns), ...(await atOnce(app, account.project, turns))];
    await app.quit();
    return figures;
  } finally {
    await app.stop();
    rmSync(tools, { recursive: true, force: true });
  }
}

/** Turns in a project's folder, begun as pages do. */
class Turns {
  constructor(
    private readonly app: DrivenApp,
    private readonly tools: string,
  ) {}

  async call<T>(request: ApiFetchRequest): Promise<T> {
    // The function runs in the page and can't see `request` out here, so it is passed as an
    // argument. An answer that isn't ok becomes an error that names the path.
    const answer = await this.app.page.evaluate(
      (sent) => (window as unknown as WindowApis).quarnApi.fetch(sent),
      request,
    );
    if (!answer.ok) throw new Error(`${request.path}: ${answer.error?.message}`);
    return answer.data as T;
  }

  async talk(projectId: string) {
    const folder = await this.call<{ path: string }>({ path: 'app-folders/project', query: { projectId } });
    const { id } = await this.call<{ id: string }>({ path: 'conversations', body: { projectId } });
    return { id, projectId, cwd: folder.path };
  }

  /** How long it takes until the agent runs. */
  async begin({ id, projectId, cwd }: Awaited<ReturnType<Turns['talk']>>): Promise<number> {
    const note = join(this.tools, id);
    // A note from an earlier turn of this conversation would end the wait at once.
    rmSync(note, { force: true });
    const begin = Date.now();
    await this.call({
      path: `conversations/${id}/turn`,
      body: { prompt: 'What time is it?', projectId, cwd },
    });
    while (!existsSync(note)) await sleep(5);
    // The time of the file counts and not that of its discovery, so the 5 ms between two looks
    // don't add to the figure.
    return statSync(note).mtimeMs - begin;
  }

  async end({ id }: { id: string }): Promise<void> {
    await this.call({ path: `conversations/${id}/turn/stop`, body: {} });
    const atWork = async () => (await this.call<{ runs: { key: string }[] }>({ path: 'activity' })).runs;
    // Waits until the conversation is no longer among the runs, so the next turn doesn't meet the
    // one before.
    while ((await atWork()).some(({ key }) => key === id)) await sleep(50);
  }
}

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

/**
 * `page` is here the account's function for requests, not a browser page.
 */
async function besideApps({ page, organization }: TestAccount, turns: Turns): Promise<Figure> {
  const projectOf = async (name: string) =>
    (await page('POST /projects', { name, organization_id: organization })).id as string;
  const empty = await turns.talk(await projectOf('Without apps'));
  const full = await turns.talk(await projectOf('With apps'));
  for (let index = 0; index < APPS; index++) {
    const app = { projectId: full.projectId, type: 'web', name: `App ${index}` };
    const { id: webAppId } = await turns.call<{ id: string }>({ path: 'apps', body: app });
    await turns.call({ path: 'app-folders/prepare', body: { projectId: full.projectId, webAppId } });
  }
  const times: Record<'empty' | 'full', number[]> = { empty: [], full: [] };
  // Eight rounds, of which the first isn't counted: seven times remain for each project, and the
  // median is the fourth smallest.
  for (let round = 0; round <= ROUNDS; round++) {
    // In turns, so that other work on this computer slows both alike.
    for (const [name, talk] of Object.entries({ empty, full }) as ['empty' | 'full', typeof full][]) {
      const time = await turns.begin(talk);
      await turns.end(talk);
      // What the first one finds out is known to the others.
      if (round > 0) times[name].push(time);
    }
    await sleep(SETTLED_MS);
  }
  // 340 ms against 300 ms gives 40; a negative difference is possible and passes.
  return {
    name: `A message reaches its agent later beside ${APPS} untouched apps by`,
    value: median(times.full) - median(times.empty),
    limit: 100,
    unit: 'ms',
  };
}

async function atOnce(app: DrivenApp, project: string, turns: Turns): Promise<Figure[]> {
  const { page } = app;
  // Its command center is up to date, as on any other day.
  await page.goto(new URL(`/projects/${project}/home`, page.url()).href);
  await page
    .getByText(/Waiting on you \d/)
    .first()
    .waitFor();
  await sleep(SETTLED_MS);
  const talks = [];
  for (let index = 0; index < MANY; index++) talks.push(await turns.talk(project));
  // Watched only from here, so making the 30 conversations isn't part of the standstill.
  await app.desktop.watchStandstill();
  const times = await Promise.all(talks.map((talk) => turns.begin(talk)));
  const standstill = await app.desktop.longestStandstill();
  await Promise.all(talks.map((talk) => turns.end(talk)));
  const name = `${MANY} turns at once in a project of two years`;
  return [
    { name: `${name}: the last agent runs after`, value: Math.max(...times) / 1000, limit: 3, unit: 's' },
    { name: `${name}: longest standstill`, value: standstill, limit: 100, unit: 'ms' },
  ];
}
