import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { toolDescriptionFrom } from './agent-shape-source';
import { runCommand, scaffoldChannel } from './channel-scaffold';
import { writeMemory, writeSchedule, writeSubagent } from './scaffold-templates';
import { isValidScaffoldId, safeJoin } from './scaffold-util';

let home: string;
let app: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'scaffold-'));
  app = join(home, 'app');
  put({ 'app/package.json': '{}', 'app-evil/x.ts': 'theirs' });
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

function put(files: Record<string, string>) {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(home, name)), { recursive: true });
    writeFileSync(join(home, name), text);
  }
}
const read = (name: string) => readFileSync(join(app, name), 'utf8');

test('a path stays in the folder of the app, also through links', async () => {
  symlinkSync(join(home, 'app-evil'), join(app, 'agent'));
  for (const path of ['', '../escaped.ts', '../app-evil/x.ts', '/etc/passwd', 'agent/x.ts'])
    expect([path, await safeJoin(app, path)]).toEqual([path, null]);
  expect([await safeJoin(app, '.'), await safeJoin(app, 'a/b.ts')]).toEqual([app, join(app, 'a/b.ts')]);
  const valid = ['researcher', 'billing-sweep', '../escaped', 'Has Spaces', '1st', 'a'.repeat(65)].filter(
    isValidScaffoldId,
  );
  expect(valid).toEqual(['researcher', 'billing-sweep']);
});

test('what is there stays as its owner left it', async () => {
  put({
    'app/agent/subagents/ann/agent.ts': 'mine',
    'app/agent/schedules/sweep.ts': 'mine',
    'app/agent/memory/notes.ts': 'mine',
    'app/agent/channels/line.ts': 'mine',
  });
  const answers = [
    await writeSubagent(app, { id: 'ann', description: 'x' }),
    await writeSchedule(app, { id: 'sweep', cron: '0 9 * * *', prompt: 'x' }),
    await writeMemory(app, { description: 'x', backend: 'file' }),
    await scaffoldChannel(app, { produces: 'agent/channels/line.ts', command: 'exit 1' }),
  ];
  for (const answer of answers) expect(answer).toMatchObject({ written: false, skipped: 'already-exists' });
  expect([read('agent/subagents/ann/agent.ts'), read('agent/schedules/sweep.ts')]).toEqual(['mine', 'mine']);
  expect([existsSync(join(app, 'agent/memory.ts')), read('agent/channels/line.ts')]).toEqual([false, 'mine']);
});

test('a memory in the database comes from the files of the template, whatever is to be remembered', async () => {
  const make = () => writeMemory(app, { description, backend: 'db' });
  const description = `A customer's "usual", $& and \${more}`;
  expect(await make()).toMatchObject({ written: false, skipped: 'reference-missing' });
  put({
    'app/reference/db-memory.ts.example': `defineMemory({ description: '__DESCRIPTION__' })`,
    'app/reference/remember-tool.ts.example': 'a tool',
  });
  expect(await make()).toEqual({ written: true, backend: 'db', path: 'agent/memory.ts' });
  expect([toolDescriptionFrom(read('agent/memory.ts')), read('agent/tools/remember.ts')]).toEqual([
    description,
    'a tool',
  ]);
});

const LINE = { produces: 'agent/channels/line.ts' };
test('a channel is copied or generated, and only called there when it is', async () => {
  const refused = [
    [{ produces: '../escaped.ts', command: 'true' }, 'not valid'],
    [{ ...LINE, copyFrom: '../app-evil/x.ts' }, 'is missing ../app-evil/x.ts'],
    [{ ...LINE, copyFrom: 'reference/line.example' }, 'is missing reference/line.example'],
  ] as const;
  for (const [plan, message] of refused) await expect(scaffoldChannel(app, plan)).rejects.toThrow(message);

  const detail = (command: string) => scaffoldChannel(app, { ...LINE, command }).then((one) => one.detail);
  expect(await detail('true')).toBe('Nothing was created at agent/channels/line.ts.');
  expect(await detail('echo "No such kind" >&2; exit 1')).toContain('No such kind');
  put({ 'app/reference/line.example': 'an adapter' });
  expect(await scaffoldChannel(app, { ...LINE, copyFrom: 'reference/line.example' })).toEqual({
    path: LINE.produces,
    written: true,
  });
  expect(read(LINE.produces)).toBe('an adapter');
  // It asks something that nobody can answer, or never ends.
  expect(await runCommand('read answer || echo "No answer"', app)).toEqual({
    ok: true,
    output: 'No answer\n',
  });
  expect(await runCommand('echo Wait; sleep 30', app, 300)).toEqual({
    ok: false,
    output: 'Wait\n\nTimed out.',
  });
});
