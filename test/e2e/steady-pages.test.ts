import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addDemoExamples, demoPages } from '@/test/demo-pages';
import { fakeAgents } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

/** More than this is seen as a jump. */
const STEADY = 0.1;
/** Nothing new has come for so long, and for as long as the cloud takes: the page is there. */
const QUIET_MS = 200;

/** Goes to a page as a link does, and watches it until it stands. */
const watch = (page: Page, to: string, quiet: number) =>
  page.evaluate(
    async ({ to, quiet }) => {
      const main = document.getElementById('page')!;
      const moves: { by: number; what: string[] }[] = [];
      const shifts = new PerformanceObserver((list) => {
        for (const entry of list.getEntries() as LayoutShift[])
          if (!entry.hadRecentInput)
            moves.push({
              by: entry.value,
              what: entry.sources.map(({ node }) => (node as Element | null)?.outerHTML?.slice(0, 120) ?? ''),
            });
      });
      shifts.observe({ type: 'layout-shift' });
      let changedAt = performance.now();
      const changes = new MutationObserver(() => {
        changedAt = performance.now();
      });
      changes.observe(main, { childList: true, subtree: true, characterData: true });

      // A wheel that turns in the middle is no page.
      const parts = 'h1, h2, p, li, button, a, input, textarea, [contenteditable], .animate-pulse';
      const isEmpty = () =>
        ![...main.querySelectorAll(parts)].some(
          (part) => part.checkVisibility() && part.getBoundingClientRect().width > 1,
        );
      let empty = 0;
      const from = location.href;
      (window as unknown as { next: { router: { push: (to: string) => void } } }).next.router.push(to);
      const begun = performance.now();
      const isOnTheWay = () =>
        location.href === from || main.querySelector('.animate-pulse.bg-muted') !== null;
      while (performance.now() - changedAt < quiet || (isOnTheWay() && performance.now() - begun < 10_000)) {
        await new Promise(requestAnimationFrame);
        if (isEmpty()) empty++;
      }
      changes.disconnect();
      shifts.disconnect();
      // What hangs out of the window below lets all of it be scrolled away, with the sidebar.
      const below = document.documentElement.scrollHeight - innerHeight;
      return { moved: moves.reduce((sum, { by }) => sum + by, 0), empty, below, moves };
    },
    { to, quiet },
  );

interface LayoutShift extends PerformanceEntry {
  value: number;
  hadRecentInput: boolean;
  sources: { node: Node | null }[];
}

test('no page jumps or is empty while it loads, however slow the cloud is, or takes the window along', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin] });
  const { page, cloud } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  await addDemoExamples(app);
  const pages = await demoPages(page, project);
  await app.resize(1366, 720);

  const faults: unknown[] = [];
  for (const delayMs of [250, 0]) {
    const slow = cloud.faults.add({ path: '*', delayMs });
    // What was read before is read anew.
    await page.goto(new URL('/legal', page.url()).href);
    await page.getByRole('heading', { name: 'Legal & privacy' }).waitFor();
    for (const address of pages) {
      const seen = await watch(page, address, delayMs + QUIET_MS);
      if (seen.moved > STEADY || seen.empty > 0 || seen.below > 0) faults.push({ address, delayMs, ...seen });
    }
    cloud.faults.remove(slow.id);
  }
  expect(faults).toEqual([]);
  await app.quit();
  agents.remove();
});
