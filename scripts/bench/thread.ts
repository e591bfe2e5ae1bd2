import { type CDPSession, chromium } from 'playwright-core';
import { ensureBrowser } from '@/scripts/tools/browser.mjs';
import type { Figure } from './daemon';
import { serveThreadPage } from './thread-page/serve';

const FRAMES = 200;
const STEPS = 20;

/**
 * What a thread of 5,000 messages and 20,000 steps costs its page. Counted is the processor time of the page's
 * one thread, so that other work on this computer doesn't count.
 */
export async function measureThread(): Promise<Figure[]> {
  const { url, close } = await serveThreadPage();
  const browser = await chromium.launch({ executablePath: await ensureBrowser() });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 860 } });
    const session = await page.context().newCDPSession(page);
    await session.send('Performance.enable', { timeDomain: 'threadTicks' });
    await page.goto(`${url}?messages=5000`);
    await page.getByText('Answer 2500.').waitFor();
    await page.waitForTimeout(1000);

    const perStep = await costOf(session, STEPS, () =>
      page.evaluate(async (count) => {
        for (let i = 0; i < count; i++) {
          window.addStep();
          await new Promise(requestAnimationFrame);
        }
      }, STEPS),
    );
    // As fast as a wheel turns: a screen every seven frames, through messages that were never drawn before.
    const perFrame = await costOf(session, FRAMES, () =>
      page.evaluate(async (count) => {
        const log = document.querySelector('[role=log]')!;
        for (let i = 0; i < count; i++) {
          log.scrollTop -= 120;
          await new Promise(requestAnimationFrame);
        }
      }, FRAMES),
    );
    const about = 'a thread of 5,000 messages and 20,000 steps';
    return [
      { name: `A new step in ${about}`, value: perStep, limit: 50, unit: 'ms' },
      { name: `A frame while scrolling ${about}`, value: perFrame, limit: 16, unit: 'ms' },
    ];
  } finally {
    await browser.close();
    close();
  }
}

async function costOf(session: CDPSession, times: number, work: () => Promise<unknown>): Promise<number> {
  const spent = async () => {
    const { metrics } = await session.send('Performance.getMetrics');
    return (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0) * 1000;
  };
  const before = await spent();
  await work();
  return ((await spent()) - before) / times;
}
