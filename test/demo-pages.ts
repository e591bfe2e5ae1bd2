import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { DrivenApp } from './app-driver';

/** `:project` stands for the id of the one with examples. */
const PAGES = [
  '/home',
  '/dashboard',
  '/organization',
  '/projects',
  '/projects/:project/home',
  '/projects/:project/boards',
  '/projects/:project/console',
  '/projects/:project/memory',
  '/projects/:project/team',
  '/projects/:project/tasks',
  '/projects/:project/design',
  '/projects/:project/videos',
  '/quarn',
  '/quarn/agents',
  '/quarn/business',
  '/quarn/onboarding',
  '/quarn/workflow',
  '/quarn/workspace?project=:project',
  '/collab',
  '/library',
  '/chat-apps',
  '/bridge',
  '/contact',
  '/legal',
  '/configurations/browser',
  '/configurations/connections',
  '/configurations/desktop',
  '/configurations/filesystem',
  '/configurations/terminal',
  '/settings/agent-tools',
  '/settings/credits',
  '/settings/daemon-monitor',
  '/settings/general',
  '/settings/infra-usage',
  '/settings/project',
  '/workspace/agents',
  '/workspace/goals',
];

/** Each leads to pages with an address of their own. */
const LISTS: Record<string, RegExp> = {
  '/dashboard': /taskId=|\/quarn\/studio|\/tasks\?task=/,
  '/quarn/workflow': /workflow\/editor/,
};

/** Gives the account of `signUp` one example of everything. */
export async function addDemoExamples({ cloud }: DrivenApp): Promise<void> {
  await fetch(`${cloud.url}/__dev/seed`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: 'ada@example.com' }),
  });
}

/** The addresses of all pages in the frame, also those of single examples. */
export async function demoPages(page: Page, project: string): Promise<string[]> {
  const found = PAGES.map((path) => path.replace(':project', project));
  for (const [list, wanted] of Object.entries(LISTS)) {
    await page.goto(new URL(list, page.url()).href);
    const links = async () => {
      const all = await page.evaluate(() =>
        [...document.querySelectorAll('a')].map((link) => link.getAttribute('href') ?? ''),
      );
      return [...new Set(all)].filter((href) => wanted.test(href));
    };
    await expect.poll(async () => (await links()).length).toBeGreaterThan(1);
    found.push(...(await links()));
  }
  return found;
}
