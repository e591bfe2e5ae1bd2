/*
 * Signs up, fills a project with 2,000 tasks and then takes two costs with `costOf`: typing a
 * search into the palette, and going back and forth between two pages. Both totals are divided by
 * the number of steps, so the figures stand for one key press and one change of page. The tasks go
 * in before the session for measuring is opened, so making them isn't counted.
 */
import { startApp } from '@/test/app-driver';
import type { Figure } from './daemon';
import { costOf, painted, visit } from './page-cost';

const TASKS = 2000;
const WORDS = [
  'invoice',
  'booking',
  'photo',
  'menu',
  'shop',
  'payment',
  'report',
  'login',
  'customer',
  'search',
];
const ROUNDS = 4;

/**
 * What moving about costs the page: the processor time of its one thread, so that other work on this computer
 * doesn't count.
 */
export async function measureFrame(): Promise<Figure[]> {
  const app = await startApp();
  try {
    const { page } = app;
    const { project, page: cloud } = await app.signUp();
    await page.getByRole('button', { name: 'Skip for now' }).click();
    await page.getByRole('dialog').waitFor({ state: 'detached' });
    // Fifty requests at a time, 40 times over. With number 50 and index 2 the task is "Improve the
    // photo page, part 52".
    for (let number = 0; number < TASKS; number += 50) {
      await Promise.all(
        Array.from({ length: 50 }, (_, index) =>
          cloud('POST /v1/ai-agent-tasks', {
            project_id: project,
            is_primary: true,
            skip_agent_call: true,
            task: `Improve the ${WORDS[index % 10]} page, part ${number + index}\n${'More about it. '.repeat(40)}`,
          }),
        ),
      );
    }
    const session = await page.context().newCDPSession(page);
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });

    await page.keyboard.press('Control+k');
    // The oldest one is there once all of them are.
    await page.keyboard.type('part 0');
    await page.getByRole('option', { name: /part 0/ }).waitFor();
    // Selects the first search, so that the next letter replaces it.
    await page.keyboard.press('Control+a');
    const text = 'improve the photo page, part 1';
    const keys = await costOf(session, async () => {
      for (const letter of text) {
        await page.keyboard.type(letter);
        await painted(page);
      }
    });
    await page
      .getByRole('option', { name: /photo page, part 1/ })
      .first()
      .waitFor();
    await page.keyboard.press('Escape');

    await page.keyboard.press('Control+n');
    await page.getByRole('link', { name: 'Board' }).waitFor();
    const [home, settings] = [`/projects/${project}/home`, '/settings/project'];
    // Each page is opened once before the measurement, so that what only a first visit loads isn't
    // in it.
    await visit(page, settings);
    await visit(page, home);
    // Four rounds of two visits: 800 ms in all make 100 ms for one.
    const pages = await costOf(session, async () => {
      for (let round = 0; round < ROUNDS; round++) {
        await visit(page, settings);
        await visit(page, home);
      }
    });
    await app.quit();
    return [
      {
        name: `A key press in the palette, with ${TASKS} tasks in the project`,
        value: keys / text.length,
        limit: 50,
        unit: 'ms',
      },
      {
        name: 'From one page of the frame to another',
        value: pages / ROUNDS / 2,
        limit: 100,
        unit: 'ms',
      },
    ];
  } finally {
    await app.stop();
  }
}
