/*
 * Runs two apps side by side, one with the large project of `heavyProject` and one with the small
 * one of `firstDay`, and takes its figures from the large one: requests while idle, page loads,
 * changes of page, typing in the palette and work while files are written. The idle count comes
 * before the pages are gone through, and the folder of 100,000 files is opened last, so neither is
 * mixed with the rest. The small project's times have no limit and appear only in the names of the
 * figures.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { type DrivenApp, startApp } from '@/test/app-driver';
import type { Figure } from './daemon';
import { firstDay, heavyFolder, heavyProject } from './heavy-project';
import { costOf, painted, visit } from './page-cost';

const REST_MS = 30_000;
const WRITING_MS = 10_000;
const ROUNDS = 3;

/** What the app costs whoever has worked with it for two years. */
export async function measureHeavy(): Promise<Figure[]> {
  const app = await startApp();
  const young = await startApp();
  try {
    const { page } = app;
    const { project } = await heavyProject(app);
    const first = await firstDay(young);
    const at = (name: string) => `/projects/${project}/${name}`;
    // Opens the home page, then waits until a stretch of five seconds brings at most 20 requests,
    // so that the start isn't counted as idle traffic.
    await timeOf(page, at('home'), PAGES.home);
    // After a start the talks are read once.
    while ((await requestsIn(app, 5_000)) > 20);

    const figures: Figure[] = [];
    const asked = await requestsIn(app, REST_MS);
    // Scaled to a minute: 15 requests within the 30 seconds give 30.
    figures.push({
      name: 'Requests to the cloud while nobody does anything',
      value: (asked * 60_000) / REST_MS,
      limit: 60,
      unit: 'a minute',
    });

    for (const [name, sign] of Object.entries(PAGES)) {
      const times: Record<'old' | 'new', number[]> = { old: [], new: [] };
      // In turns, so that other work on this computer slows both alike.
      for (let round = 0; round < ROUNDS; round++) {
        times.new.push(await timeOf(young.page, `/projects/${first}/${name}`, sign));
        times.old.push(await timeOf(page, at(name), sign));
      }
      figures.push({
        name: `The page "${name}" (that of a new project takes ${Math.round(median(times.new))} ms)`,
        value: median(times.old),
        limit: 1_500,
        unit: 'ms',
      });
    }

    await timeOf(page, at('home'), PAGES.home);
    const session = await page.context().newCDPSession(page);
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    const clicks: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      for (const name of ['boards', 'home']) {
        // Six costs in all, with the pause outside `costOf`. `median` takes the one at index 3,
        // the fourth smallest.
        clicks.push(await costOf(session, () => visit(page, at(name))));
        // What is read again behind it isn't waited for.
        await sleep(2_000);
      }
    }
    figures.push({
      name: 'From one page of the project to another',
      value: median(clicks),
      limit: 200,
      unit: 'ms',
    });

    await page.keyboard.press('Control+k');
    await page.getByRole('option').first().waitFor();
    const text = 'improve the shop, part 12';
    const keys = await costOf(session, async () => {
      for (const letter of text) {
        await page.keyboard.type(letter);
        await painted(page);
      }
    });
    await page.keyboard.press('Escape');
    figures.push({ name: 'A key press in the palette', value: keys / text.length, limit: 50, unit: 'ms' });

    figures.push(await whileAnAgentWrites(app));
    await Promise.all([app.quit(), young.quit()]);
    return figures;
  } finally {
    await Promise.all([app.stop(), young.stop()]);
  }
}

/** An agent writes into a folder of 100,000 files that is open in Collab. */
async function whileAnAgentWrites(app: DrivenApp): Promise<Figure> {
  const { page } = app;
  const { folder, full } = heavyFolder(app.home);
  await page.goto(new URL('/collab', page.url()).href);
  await page.getByRole('toolbar').getByRole('button', { name: 'Open folder' }).click();
  await app.desktop.answerDialog({ paths: [folder] });
  await page.getByRole('treeitem', { name: 'readme.md' }).waitFor();
  // Without `exact` the name would match 10.txt as well, since Playwright looks for a part of the
  // name.
  await page.getByRole('treeitem', { name: '0.txt', exact: true }).waitFor();
  await sleep(2_000);
  const before = await app.desktop.usage();
  // Twenty files, one each half second. Their names don't meet those already in the folder, 0.txt
  // to 99999.txt.
  for (let written = 0; written < WRITING_MS / 500; written++) {
    writeFileSync(join(full, `00-${written}.txt`), '');
    await sleep(500);
  }
  const after = await app.desktop.usage();
  // Shows that the new files did reach the tree. It stands after the second reading, so this wait
  // isn't in the figure.
  await page.getByRole('treeitem', { name: '00-0.txt' }).waitFor();
  // 3,000 ms of processor time within 10,000 ms make 30 %.
  return {
    name: 'Processor time while an agent writes among 100,000 files',
    value: ((after.cpuMs - before.cpuMs) / (after.at - before.at)) * 100,
    limit: 50,
    unit: '%',
  };
}

async function requestsIn(app: DrivenApp, ms: number): Promise<number> {
  // The number of the latest request marks where counting begins; with an empty list it is 0.
  const { n = 0 } = app.cloud.requests.list().at(-1) ?? {};
  await sleep(ms);
  return app.cloud.requests.list({ after: n }).length;
}

const open = (page: Page, path: string) => page.goto(new URL(path, page.url()).href);
const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

/** By what somebody sees that a page shows its work. */
const PAGES = {
  home: /Waiting on you \d/,
  boards: /shop, part \d/,
  tasks: /shop, part \d/,
  console: 'Nobody is on it.',
};

async function timeOf(page: Page, path: string, sign: string | RegExp): Promise<number> {
  const start = performance.now();
  await open(page, path);
  await page.locator('main').getByText(sign).first().waitFor();
  return performance.now() - start;
}
