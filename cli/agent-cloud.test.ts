/*
 * Takes the agent-cloud commands through the life of one hosted agent: making, teaching, trying,
 * publishing and copying it, then its secrets and a refused trial run. Commands go through
 * runBrimlet, and results are checked by reading them back with further commands or by looking at
 * what reached the model and the cloud. The agent is made once, while the file loads, and the
 * tests share it. The first test expects it alone in the list, so nothing may add another before
 * that.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { startComputer } from '@/test/computer';
import { startModelServer } from '@/test/model-server/index.mjs';
import { runBrimlet } from './run';

/** The tool with the daemon, the cloud and a model behind it. */
const model = await startModelServer();
afterAll(() => model.stop());
const env = { OPENROUTER_API_KEY: 'key', OPENROUTER_BASE_URL: `${model.url}/v1` };
const { home, cloud, daemon } = await startComputer({ env });
// readSession looks for session.json in this folder below the home folder, so it has to be there
// before the first command runs.
mkdirSync(join(home, '.brimlet'), { recursive: true });
writeFileSync(join(home, '.brimlet', 'session.json'), JSON.stringify(daemon.daemon.getSession()));

const ask = (...args: string[]) => runBrimlet(['agent-cloud', ...args], {});
const read = async (...args: string[]) => JSON.parse((await ask(...args, '--json')).out!).data;
const { id: agent } = await read('create', 'Help', '--instructions', 'Be kind.');

test('makes a hosted agent, teaches it, tries it, publishes it and copies it', async () => {
  // Without an option there is nothing to change, which counts as misuse and exits with 2.
  expect((await ask('edit', agent)).exitCode).toBe(2);
  await ask('edit', agent, '--name', 'Help Desk');
  expect(await read('list')).toMatchObject([{ name: 'Help Desk', instructions: 'Be kind.' }]);
  const skill = await read('add', agent, 'skills', '--body', '{"name": "returns", "days": 30}');
  // Only days is sent: it goes from 30 to 14, and the name has to survive the update.
  await ask('update', agent, 'skills', skill.id, '--body', '{"days": 14}');
  expect(await read('show', agent, 'skills')).toMatchObject([{ name: 'returns', days: 14 }]);
  await ask('delete', agent, 'skills', skill.id);
  expect((await ask('show', agent, 'skills')).out).toBe('There are none yet.');

  expect(await ask('try', agent, 'Say', 'ok')).toEqual({ out: 'ok', exitCode: 0 });
  expect(JSON.stringify(model.requests)).toContain('Say ok');
  const [tried] = await read('show', agent, 'test-runs');
  expect((await ask('runs', tried.id)).out).toBe('ok');
  expect((await ask('publish', agent)).out).toBe('Help Desk is published as version 1.');
  await ask('copy', agent);
  expect((await ask('list')).out).toMatch(/Help Desk +published, version 1[\s\S]+Help Desk copy +draft/);
  for (const what of ['models', 'capabilities', 'channels'])
    expect((await read('catalog', what)).length).toBeGreaterThan(0);
});

test('takes the value of a secret from a file, and shows it to nobody', async () => {
  const file = join(home, '.env');
  writeFileSync(file, 'OTHER=1\nSHOP_KEY="hunter 22"\n');
  const add = (body: object, ...more: string[]) =>
    ask('add', agent, 'secrets', '--body', JSON.stringify(body), ...more);
  const name = 'SHOP_KEY';
  // Three misuses: a value in the body beside a file, no file at all, and a name that the file
  // lacks.
  for (const wrong of [
    await add({ name, value: 'hunter 22' }, '--env-file', file),
    await add({ name }),
    await add({ name: 'GONE' }, '--env-file', file),
  ])
    expect(wrong.exitCode).toBe(2);
  const added = await add({ name }, '--env-file', file, '--json');
  // Looked up before the secrets are shown, because that request could then be the last one on
  // this path.
  const sent = cloud.requests.list().findLast(({ path }) => path.endsWith('/secrets'));
  expect(sent?.method).toBe('POST');
  expect(await read('show', agent, 'secrets')).toMatchObject([{ name, set: true }]);
  expect(JSON.stringify([added, await ask('show', agent, 'secrets')])).not.toContain('hunter');
});

test('leaves what costs too much to the owner', async () => {
  const error = { code: 'insufficient_credits', message: 'No credit left.' };
  // The fault answers one request and is used up.
  cloud.faults.add({ path: `*/${agent}/test-runs`, status: 402, times: 1, body: { ...error, error } });
  expect(await ask('try', agent, 'Hello')).toEqual({
    complaint: expect.stringMatching(/^No credit left\. Only the owner can add credits/),
    exitCode: 1,
  });
});
