import axe from 'axe-core';
import { expect, test } from 'vitest';
import { fakeAgents } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';

declare const quarnApi: import('@/common/channels/window-api').QuarnApi;

/** With the project's id where it belongs. */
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

test('every page can be read and used with a screen reader, in light and dark', async () => {
  const agents = fakeAgents({ only: ['claude'] });
  const app = await launchApp({ path: [agents.bin] });
  const { page } = app;
  const { project } = await app.signUp();
  await page.getByRole('button', { name: 'Skip for now' }).click();
  const seeded = await fetch(`${app.cloud.url}/__dev/seed`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify({ email: 'ada@example.com' }),
  });
  expect(seeded.ok).toBe(true);

  const found: string[] = [];
  const check = async (place: string, { except = [] }: { except?: string[] } = {}) => {
    // Whatever is still being read has no names yet.
    await page.waitForFunction(() => !document.querySelector('.animate-pulse, [aria-busy=true]')).catch(() => {});
    await page.evaluate(axe.source);
    for (const colorScheme of ['light', 'dark'] as const) {
      await page.emulateMedia({ colorScheme });
      const violations = await page.evaluate(
        async (only) => {
          const { axe: checker } = globalThis as unknown as { axe: typeof import('axe-core') };
          const { violations } = await checker.run(document, only ? { runOnly: only } : {});
          return violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 200)).join('\n    ')}`);
        },
        colorScheme === 'dark' ? ['color-contrast'] : null,
      );
      found.push(...violations.filter((one) => !except.some((id) => one.startsWith(id))).map((one) => `${place} (${colorScheme}) ${one}`));
    }
  };
  for (const path of PAGES) {
    await page.goto(new URL(path.replace(':project', project), page.url()).href);
    await check(path);
  }
  expect(found).toEqual([]);
  void quarnApi;
});
