/*
 * Times one and the same whoami request over two ways: from inside a page of the running app
 * through `quarnApi`, and from this process with a client made from the session file. The medians
 * are subtracted, so that what both ways share drops out. The session file is read only after
 * sign-up has brought the page to its home. At the end the page sends a thousand requests at once,
 * and the answers other than 200 are counted.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ApiFetchRequest } from '@/common/daemon/envelope';
import { startApp } from '@/test/app-driver';
import { daemonClient } from '@/test/daemon-client';
import type { Figure } from './daemon';

interface QuarnApi {
  fetch(request: ApiFetchRequest): Promise<{ status: number }>;
}

/** What the way through a page adds to a request, against the same one over the socket, in turns. */
export async function measurePageFetch(): Promise<Figure[]> {
  const app = await startApp();
  await app.signUp();
  await app.page.waitForURL('**/home');
  await app.page.waitForLoadState('networkidle');
  const client = daemonClient(JSON.parse(readFileSync(join(app.home, '.brimlet/session.json'), 'utf8')));
  const inPage: number[] = [];
  const direct: number[] = [];
  for (let round = 0; round < 20; round++) {
    // This function runs in the page and sees nothing of the variables out here; its times come
    // back only as its result.
    const times = await app.page.evaluate(async () => {
      const { quarnApi } = window as unknown as { quarnApi: QuarnApi };
      const measured: number[] = [];
      for (let i = 0; i < 25; i++) {
        const start = performance.now();
        await quarnApi.fetch({ path: 'whoami' });
        measured.push(performance.now() - start);
      }
      return measured;
    });
    inPage.push(...times);
    for (let i = 0; i < 25; i++) {
      const start = performance.now();
      await client.get('/v1/whoami');
      direct.push(performance.now() - start);
    }
  }
  const lost = await app.page.evaluate(async () => {
    const { quarnApi } = window as unknown as { quarnApi: QuarnApi };
    const paths = ['health', 'whoami', 'status', 'projects'];
    // Each path is asked 250 times. A fetch that rejects isn't counted as lost but ends the whole
    // measurement, as Promise.all rejects with it.
    const calls = Array.from({ length: 1_000 }, (_, i) => quarnApi.fetch({ path: paths[i % 4]! }));
    return (await Promise.all(calls)).filter(({ status }) => status !== 200).length;
  });
  await app.quit();
  const added = median(inPage) - median(direct);
  return [
    { name: 'A relayed GET by a page: longer than over the socket by', value: added, limit: 3, unit: 'ms' },
    { name: '1,000 requests of a page at once: lost', value: lost, limit: 0, unit: '' },
  ];
}

const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;
