/*
 * Runs real Python scripts through the daemon's analysis routes and checks the answers together
 * with the files left on disk. The setup writes an app's folder, a CSV file and a SQLite database,
 * and the tests work on these one after the other. Their order counts: the first test links the
 * folder to the app, which the later ones rely on, and the second deletes the database once it is
 * done with it.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeAll, expect, test, vi } from 'vitest';
import { startComputer } from '@/test/computer';

/**
 * Asks Python for its own path, because the virtual environment below needs a real file to link
 * to.
 */
const PYTHON = execFileSync('python3', ['-c', 'import sys; print(sys.executable)'], {
  encoding: 'utf8',
}).trim();

/** An app of Python scripts, on the computer of its owner. */
const { home, account, daemon } = await startComputer();
const folder = join(home, 'brimlet/work/sales');
let app: string;
/**
 * A function, because `app` gets its value only in `beforeAll`.
 */
const at = (path: string) => `/v1/apps/${app}/analysis/${path}`;

/**
 * `clean.py` copies its input to its output folder, and `join.py` reads that copy, multiplies it
 * by the prices and prints what it was given. `join.py` unpacks exactly three arguments, so one
 * too many or too few fails the step. The files under `node_modules` and `.brimlet/runs` are there
 * to be left out of the list of scripts.
 */
const SCRIPTS = {
  'scripts/clean.py': `
import os, shutil
shutil.copy(os.environ['BRIMLET_INPUT_SALES_FILE'], os.path.join(os.environ['BRIMLET_OUTPUT_DIR'], 'clean.csv'))`,
  'scripts/join.py': `
import csv, os, sqlite3, sys
_, flag, cleaned, table = sys.argv
prices = dict(sqlite3.connect(os.environ['BRIMLET_INPUT_SHOP']).execute(f'select name, price from {table}'))
rows = csv.DictReader(open(os.path.join(cleaned, 'clean.csv')))
total = sum(int(row['sold']) * prices[row['cake']] for row in rows)
open(os.path.join(os.environ['BRIMLET_OUTPUT_DIR'], 'total.txt'), 'w').write(str(total))
print(flag, total, os.environ.get('CURRENCY'), os.environ.get('BRIMLET_SECRET'))`,
  'node_modules/x/no.py': '',
  '.brimlet/runs/old/no.py': '',
  '.env': 'CURRENCY=EUR\n',
  '.gitignore': 'dist',
};

/**
 * The label is the id in capitals, which is where the SHOP in a later error message comes from.
 */
const input = (id: string, type: string) => ({ id, label: id.toUpperCase(), type });
const step = (id: string, script: string, ...args: [string, string][]) => ({
  id,
  name: id,
  script,
  outputName: id,
  args: args.map(([name, value]) => ({ id: name, name, value })),
});
/**
 * The two script paths are written differently on purpose, with a leading `./` and with a
 * backslash, and both must find their file. An argument with a name passes the name and then the
 * value, one without passes the value alone: `--from`, the folder of the first step, `cakes`.
 */
const WORKFLOW = {
  name: 'Monthly Sales',
  inputs: [input('sales-file', 'file'), input('shop', 'file'), input('table', 'text')],
  steps: [
    step('clean', './scripts/clean.py'),
    step('join', 'scripts\\join.py', ['--from', '{{steps.clean.output}}'], ['', '{{inputs.table}}']),
  ],
};
const run = async (workflow: object, inputs = {}) =>
  (await daemon.post(at('workflow-runs'), { workflow, inputs, savedWorkflowId: null })).body.data;

beforeAll(async () => {
  const { project: projectId } = account;
  app = (await account.page('POST /apps', { name: 'Sales', type: 'python-script-flow', projectId })).id;
  for (const [name, text] of Object.entries(SCRIPTS)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  mkdirSync(join(folder, '.venv/bin'), { recursive: true });
  // The link makes the app's own environment usable without installing one, and the runtime must
  // report this path rather than the system's Python.
  symlinkSync(PYTHON, join(folder, '.venv/bin/python3'));
  // The space in the file name is deliberate: the copy made for a run carries a dash instead.
  writeFileSync(join(home, 'my sales.csv'), 'cake,sold\nSacher,2\nLinzer,3\n');
  const rows = "create table cakes (name, price); insert into cakes values ('Sacher', 5), ('Linzer', 4)";
  const make = `import sqlite3; sqlite3.connect('${join(home, 'shop.db')}').executescript("""${rows}""")`;
  execFileSync(PYTHON, ['-c', make]);
});

test('an app without a folder on this computer has no analyses', async () => {
  expect((await daemon.get(at('workflows'))).body.error.message).toMatch(/^We do not have this app's code/);
  const localPath = folder;
  // From here on the app has a folder, for the remaining tests too.
  await account.computer('PUT /quarn/app-folders', { projectId: account.project, webAppId: app, localPath });
  expect((await daemon.get(at('runtime'))).body.data).toMatchObject({
    python: join(folder, '.venv/bin/python3'),
    available: true,
    version: expect.stringMatching(/^Python 3/),
  });
  expect((await daemon.get(at('scripts'))).body.data.scripts).toEqual(
    Object.keys(SCRIPTS).filter((name) => name.startsWith('scripts')),
  );
});

test('an analysis over a file and a table of a database runs step by step, on copies', async () => {
  // The key is in this process's environment and must not reach a script, so `join.py` has to
  // print None for it, while CURRENCY arrives from the app's `.env`.
  vi.stubEnv('BRIMLET_SECRET', 'key');
  const inputs = { 'sales-file': join(home, 'my sales.csv'), shop: join(home, 'shop.db'), table: 'cakes' };
  const done = await run(WORKFLOW, inputs);
  expect(done).toMatchObject({ status: 'completed', workflowId: null, workflowName: 'Monthly Sales' });
  // Two Sacher at 5 and three Linzer at 4 make 10 + 12 = 22.
  expect(done.steps[1]).toMatchObject({ summary: 'It finished.', stdout: '--from 22 EUR None\n' });
  // The copied CSV has 10 + 9 + 9 = 28 bytes, and the text "22" has 2.
  expect(done.artifacts.map(({ path, size }: { path: string; size: number }) => [path, size])).toEqual([
    ['outputs/clean/clean.csv', 28],
    ['outputs/join/total.txt', 2],
  ]);
  expect(existsSync(join(done.runPath, 'inputs/sales-file-my-sales.csv'))).toBe(true);
  // The old file had no newline at its end, so one must be added first, or the new entry would run
  // into `dist`.
  expect(readFileSync(join(folder, '.gitignore'), 'utf8')).toBe('dist\n.brimlet/runs/\n');

  // Steps that are called alike have results of their own.
  const again = { ...step('clean', 'scripts/clean.py'), outputName: 'result' };
  const twice = await run({ ...WORKFLOW, steps: [again, again] }, inputs);
  // `result-2` comes first because a dash sorts before a slash.
  expect(twice.artifacts.map(({ path }: { path: string }) => path)).toEqual([
    'outputs/result-2/clean.csv',
    'outputs/result/clean.csv',
  ]);
  expect(twice.steps).toMatchObject([{ id: 'clean' }, { id: 'clean-2' }]);
  // Removed so that the list of runs further down holds just the other two.
  rmSync(twice.runPath, { recursive: true });

  // With the database gone the run must fail before its first step, which is why both steps are
  // still waiting.
  rmSync(inputs.shop);
  const lost = await run(WORKFLOW, inputs);
  expect(lost).toMatchObject({
    status: 'failed',
    error: 'The file selected for SHOP is no longer available.',
    steps: [{ status: 'waiting' }, { status: 'waiting' }],
  });
  // As a crash in the middle leaves it.
  writeFileSync(join(done.runPath, 'run.json'), JSON.stringify({ ...done, status: 'running' }));
  // The newest run comes first. One stored as running, though nothing runs it any more, must be
  // reported as failed.
  const { runs } = (await daemon.get(at('runs'))).body.data;
  expect(runs).toMatchObject([
    { id: lost.id },
    { id: done.id, status: 'failed', error: 'Brimlet was closed while it ran.' },
  ]);
});

test('a script that fails ends the run, and none writes or lies outside of the app', async () => {
  // Prints before it raises, to show that output from before the error is kept.
  writeFileSync(join(folder, 'scripts/odd.py'), "print('so far'); {}['total']");
  symlinkSync(join(home, 'outside.py'), join(folder, 'scripts/link.py'));
  // If it ran, it would leave `ran` inside the app's folder, where scripts may write. A missing
  // file therefore means that it never started, not that its write was blocked.
  writeFileSync(join(home, 'outside.py'), `open('${join(folder, 'ran')}', 'w')`);
  const failing = async (script: string) =>
    run({ name: 'Odd', steps: [step('one', script), step('two', 'scripts/clean.py')] });

  expect(await failing('scripts/odd.py')).toMatchObject({
    error: "“one” failed. It stopped with an error: KeyError: 'total'",
    steps: [{ status: 'failed', stdout: 'so far\n' }, { status: 'waiting' }],
  });
  // Three ways out of the folder: three levels up from `brimlet/work/sales` is the home, the link
  // lies inside but points outside, and the last path is absolute.
  for (const script of ['../../../outside.py', 'scripts/link.py', join(home, 'outside.py')])
    expect(await failing(script)).toMatchObject({
      error: '“one” names no script of this app. Choose one for it.',
      steps: [{ status: 'failed' }, { status: 'waiting' }],
    });
  expect(existsSync(join(folder, 'ran'))).toBe(false);

  const { sandboxed } = (await daemon.get(at('runtime'))).body.data;
  // Below the folder for temporary files everything may be written, so neither this home nor the checkout is a place to ask.
  const stray = `/var/tmp/stray-${process.pid}`;
  // The forbidden write comes last, so that `kept` and `/dev/null` must have worked before it
  // fails.
  const code = `open('kept', 'w'); open('/dev/null', 'w'); open('${stray}', 'w')`;
  const answer = (await daemon.post(at('run'), { code })).body.data;
  expect(existsSync(join(folder, 'kept'))).toBe(true);
  // Without a sandbox the expectation turns round: the code succeeds and the stray file exists.
  expect([answer.sandboxed, answer.ok, existsSync(stray)]).toEqual([sandboxed, !sandboxed, !sandboxed]);
  rmSync(stray, { force: true });
  expect((await daemon.post(at('run'), { code: 'while True: pass', timeoutMs: 10 })).body.data).toMatchObject(
    {
      timedOut: true,
      exitCode: null,
    },
  );
  // Asked for, never used: only a limit refuses it.
  const most = "import os; bytearray(os.sysconf('SC_PAGE_SIZE') * os.sysconf('SC_PHYS_PAGES') // 5 * 4)";
  // Four fifths of the machine's memory, so on 10 GB it asks for 8. The refusal is expected only
  // on Linux with a sandbox; elsewhere the same code must succeed.
  const greedy = (await daemon.post(at('run'), { code: most })).body.data;
  expect(greedy.ok).toBe(process.platform !== 'linux' || !sandboxed);
});

test('saved workflows keep apart, and each is changed and deleted by its own name', async () => {
  const save = async (workflow: object) => (await daemon.post(at('workflows'), workflow)).body.data;
  // The name has 72 characters and ends in a space, which saving trims.
  const long = { name: `${'Sales '.repeat(12)}`, steps: WORKFLOW.steps };
  const [first, second, one, two] = [
    await save(WORKFLOW),
    await save(WORKFLOW),
    await save(long),
    await save(long),
  ];
  expect([first.id, second.id, first.steps[0].script]).toEqual([
    'monthly-sales',
    'monthly-sales-2',
    'scripts/clean.py',
  ]);
  await save({ ...two, name: 'Changed' });
  // Only the id and a description are sent, and the name and steps must survive from what was
  // stored.
  expect(await save({ id: first.id, description: 'Of May' })).toMatchObject({
    ...first,
    description: 'Of May',
    updatedAt: expect.any(String),
  });
  // A file of another version and one that is no JSON must both be passed over without spoiling
  // the list.
  writeFileSync(join(folder, '.brimlet/workflows/newer.json'), '{"version": 2}');
  writeFileSync(join(folder, '.brimlet/workflows/broken.json'), '{');
  await daemon.remove(at(`workflows/${second.id}`));
  // The second removal finds nothing, while `monthly-sales`, which has the same name, stays.
  expect((await daemon.remove(at(`workflows/${second.id}`))).status).toBe(404);
  const { workflows } = (await daemon.get(at('workflows'))).body.data;
  const names = workflows.map(({ id, name }: { id: string; name: string }) => [id, name]);
  // Compared by id, so the order of the list doesn't matter.
  expect(Object.fromEntries(names)).toEqual({
    [first.id]: 'Monthly Sales',
    [one.id]: long.name.trim(),
    [two.id]: 'Changed',
  });
});
