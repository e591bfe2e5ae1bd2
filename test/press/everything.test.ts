import { cpSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'libsql';
import { expect, test, vi } from 'vitest';
import { startCloud } from '@/stand-ins/cloud';
import { signUpComputer } from '@/stand-ins/cloud/test-account';
import { type FakeAgents, fakeAgents } from '@/test/fake-agents';
import { launchApp } from '@/test/launch-app';
import { Plan } from './plan';
import { fakeBrowser, Presser } from './presser';

const APPS = 4;
const MOST_MS = 40 * 60_000;
const EMAIL = 'ada@example.com';

/** Nothing that is pressed reaches an address outside of this computer. */
const NOWHERE = {
  http_proxy: 'http://127.0.0.1:9',
  https_proxy: 'http://127.0.0.1:9',
  no_proxy: 'localhost,127.0.0.1,::1',
};

/** What an account has at its start, for every app that begins with it. */
async function accountData(demo: boolean): Promise<string> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'account-'));
  vi.stubEnv('BRIMLET_CLOUD_DEMO', demo ? '1' : '');
  vi.stubEnv('BRIMLET_CLOUD_STUB_DEPLOYS', '1');
  const cloud = await startCloud({ port: 0, dataFolder, testing: true });
  const { page, organization } = await signUpComputer(cloud.url, EMAIL);
  // They would lie over every page. The settings ask them again.
  await page(`POST /organizations/${organization}/questionnaire/skip`);
  await cloud.close();
  return dataFolder;
}

/** Keeps what the cloud has now, to bring back what was changed or deleted. What is new stays, such as a session. */
function keepRecords(file: string) {
  const records = new Database(file);
  records.exec(`VACUUM INTO '${file}.kept'; ATTACH '${file}.kept' AS kept;`);
  const copy = ['records', 'secrets'].map((name) => `REPLACE INTO ${name} SELECT * FROM kept.${name};`);
  const find = records.prepare('SELECT 1 FROM kept.records WHERE id = ?');
  return {
    has: (id: string) => Boolean(find.get(id)),
    putBack: () => records.exec(`BEGIN IMMEDIATE; ${copy.join(' ')} COMMIT;`),
  };
}

async function pressIn(plan: Plan, data: string, agents: FakeAgents): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  cpSync(data, join(home, 'cloud'), { recursive: true });
  const app = await launchApp({ home, path: [agents.bin], env: NOWHERE });
  await app.signIn(EMAIL);
  // Its page can be looked at in the main window as well, where its buttons work on this one.
  await app.page.evaluate(() => window.desktopApi?.voiceHudOpen());
  const records = keepRecords(join(home, 'cloud/cloud.db'));
  const context = app.page.context();
  const cookies = await context.cookies();
  const putBack = async () => {
    records.putBack();
    await context.addCookies(cookies);
  };
  await new Presser(plan, app, { putBack, has: records.has }).run();
  await app.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 10 });
}

test.for([
  ['with examples', true],
  ['that is new', false],
] as const)(
  'everything that can be pressed in a project %s does something',
  {
    timeout: MOST_MS + 60_000,
  },
  async ([, demo]) => {
    const agents = fakeAgents({ only: ['claude', 'npm', 'npx'] });
    fakeBrowser(agents.bin);
    const data = await accountData(demo);
    const plan = new Plan(Date.now() + MOST_MS, process.env.PAGES?.split(','));
    const clock = setInterval(
      () => console.info(`${plan.pressed} pressed, ${plan.left.length} left`),
      60_000,
    );
    await Promise.all(Array.from({ length: APPS }, () => pressIn(plan, data, agents)));
    clearInterval(clock);
    rmSync(data, { recursive: true });
    agents.remove();
    expect.soft(plan.left, 'there was no time for these').toEqual([]);
    expect([...plan.faults].join('\n\n')).toBe('');
  },
);
