import type { CDPSession, Page } from 'playwright-core';

/** Presses a link of the frame and waits until the page behind it is painted. */
export const visit = (page: Page, path: string) =>
  page.evaluate(
    (wanted) =>
      new Promise<void>((done) => {
        const main = document.querySelector('main')!;
        const changes = new MutationObserver(() => {
          if (location.pathname !== wanted) return;
          changes.disconnect();
          requestAnimationFrame(() => setTimeout(done));
        });
        changes.observe(main, { childList: true, subtree: true });
        document.querySelector<HTMLAnchorElement>(`aside a[href="${wanted}"]`)!.click();
      }),
    path,
  );

export const painted = (page: Page) =>
  page.evaluate(() => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))));

/** The processor time of the page’s one thread, in milliseconds. */
export async function costOf(session: CDPSession, work: () => Promise<unknown>): Promise<number> {
  const spent = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000;
  };
  const before = await spent();
  await work();
  return (await spent()) - before;
}
