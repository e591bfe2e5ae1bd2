/*
 * Runs the writing of agent docs on real folders below the system's temporary directory, while the
 * cloud is played by a mock. Every case starts with an empty app folder: `put` lays files into it,
 * `cloud` answers for the app and its project or fails as if offline, and `read` looks at what was
 * written. Most cases enter through `ensureAgentDocs` or its variant with context, so the folder
 * check, the cloud's answer, the fallbacks and the stamped writing are tried together.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { answeringCloud } from '@/test/answering-cloud';
import { agentDocFiles, writeGenerated, writeProjectSkills } from './agent-doc-files';
import { ensureAgentDocs, ensureAgentDocsWithContext } from './agent-docs';
import { ensureHonoAppInstructions, ensurePythonAppInstructions } from './app-instructions';

// Everything ships, so that all of it is read here.
vi.mock('@/common/workspace/coming-commands', () => ({ onceBuilt: (_: string, text: string) => text }));

/**
 * The parent of the app's folder, so that a case can put something outside the app and still have
 * it removed afterwards.
 */
let home: string;
let folder: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'docs-'));
  folder = join(home, 'app');
  mkdirSync(folder);
});
afterEach(() => rmSync(home, { recursive: true }));

const read = (name: string) => readFileSync(join(folder, name), 'utf8');
function put(files: Record<string, string>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
}
/**
 * Without `app` both questions fail, the one about the project too. `calls` exposes the mock, so
 * that requests can be counted.
 */
const cloud = (app?: object, project: object = { name: 'Bakery' }) => {
  const call = vi.fn(async ({ path }: { path: string }) => {
    if (!app) throw new Error('offline');
    return { ok: true, data: path.startsWith('/apps/') ? app : project };
  });
  return { ...answeringCloud(call), calls: call };
};
/**
 * A function, because `folder` gets its value only in `beforeEach`.
 */
const app = (more: object = {}) => ({ projectId: '0123456789', webAppId: 'a1', localPath: folder, ...more });

it('fills a folder once, and never touches what somebody wrote', async () => {
  put({ 'index.js': 'theirs', '.claude/skills/qel/SKILL.md': 'my own notes' });
  // The line break would let the second half of the name start a heading of its own. It has to
  // arrive as `# Shop # Gotcha`.
  const upstream = cloud({ name: 'Shop\n# Gotcha', type: 'web' });
  const written = await ensureAgentDocs(upstream, app());
  // The `qel` skill was there already and is kept, so one file fewer is written, and `AGENTS.md`
  // makes up for it.
  expect(written).toHaveLength(agentDocFiles().length);
  expect(written).toContain('AGENTS.md');
  expect([read('index.js'), read('.claude/skills/qel/SKILL.md')]).toEqual(['theirs', 'my own notes']);
  const text = read('AGENTS.md');
  expect(text).toMatch(
    /^# Shop # Gotcha\n[\s\S]*\*\*Project:\*\* Bakery[\s\S]*\n<!-- brimlet:generated [0-9a-f]{12} -->\n$/,
  );
  for (const skill of ['brimlet', 'brimlet-sdk', 'qel'])
    expect(text).toContain(`.claude/skills/${skill}/SKILL.md`);

  // An unchanged inode shows that the second run didn't put a new file in place of the old one.
  const { ino } = statSync(join(folder, 'AGENTS.md'));
  expect(await ensureAgentDocs(upstream, app())).toEqual([]);
  expect(statSync(join(folder, 'AGENTS.md')).ino).toBe(ino);

  // Renamed: the file is Brimlet's and follows. Edited: it is theirs for good.
  await ensureAgentDocs(cloud({ name: 'Café', type: 'web' }), app());
  // Offline, the name would only be a guess, so the existing file keeps `Café` instead of turning
  // into `This app`.
  await ensureAgentDocs(cloud(), app());
  expect(read('AGENTS.md')).toMatch(/^# Café\n/);
  put({ 'AGENTS.md': read('AGENTS.md').replace('Café', 'Our café') });
  await ensureAgentDocs(upstream, app({ projectName: 'Known' }));
  expect(read('AGENTS.md')).toMatch(/^# Our café\n/);
  // The first two runs ask for app and project, the last one only for the app because it knows the
  // project's name: 2 + 2 + 1. The other runs have mocks of their own.
  expect(upstream.calls).toHaveBeenCalledTimes(5);
});

it('writes only into the folder of the app, and through no link that leads out of it', async () => {
  mkdirSync(join(home, 'private'));
  // All skills go below `.claude`, which now leads out of the app, so `AGENTS.md` is the only file
  // left to write.
  symlinkSync(join(home, 'private'), join(folder, '.claude'));
  expect(await ensureAgentDocs(cloud({ type: 'web' }), app())).toEqual(['AGENTS.md']);
  put({ '.brimlet-app': '{"appId": "another"}' });
  expect(await ensureAgentDocs(cloud({ type: 'web' }), app({ localPath: folder }))).toEqual([]);
  put({ 'project/.brimlet-project': '{}' });
  expect(await ensureAgentDocs(cloud({}), app({ localPath: join(folder, 'project') }))).toEqual([]);
  const gone = join(home, 'gone');
  expect(await ensureAgentDocsWithContext(cloud({}), app({ localPath: gone }))).toEqual({ written: [] });
  await writeProjectSkills(gone);
  expect(statSync(gone, { throwIfNoEntry: false })).toBeUndefined();
  // Reading a folder fails with something other than ENOENT. `readIfThere` passes that on, and
  // `writeGenerated` turns it into `kept` instead of throwing.
  expect(writeGenerated(folder, 'a folder is in the way')).toBe('kept');
  const checkedOut = join(folder, 'checked-out.md');
  writeGenerated(checkedOut, 'Bake\nbread');
  writeFileSync(checkedOut, readFileSync(checkedOut, 'utf8').replaceAll('\n', '\r\n'));
  // Line ends are evened out before the stamp is checked, so a checkout with CRLF doesn't count as
  // an edit. The new text is treated alike, which is why the second pass finds nothing to do.
  const renewed = [1, 2].map(() => writeGenerated(checkedOut, 'Bake\r\ncake'));
  expect(renewed).toEqual(['refreshed', 'unchanged']);
});

const HONO = { 'api/index.ts': '', 'package.json': '{"dependencies": {"hono": "4"}}' };
const PYTHON = { 'main.py': '', 'requirements.txt': 'fastapi' };
// The columns are the cloud's record (undefined means offline), the files in the folder, and the
// expected type, framework and contract. Files decide the type only where the cloud gives none:
// the same Python files leave a `web` app alone, but make a folder an `api` offline. With `pandas`
// in place of `fastapi`, `main.py` is no sign of a service.
it.each([
  ['the cloud knows', { type: 'api', framework: 'fastapi' }, {}, 'api', 'fastapi', 'python_api'],
  ['a kind that names its framework', { type: 'api-python' }, {}, 'api', 'fastapi', 'python_api'],
  ['an older word for it', { type: 'python' }, {}, 'api', 'fastapi', 'python_api'],
  ['an older kind', { type: 'python-script-flow' }, {}, 'python-script-flow', undefined, 'py'],
  ['a web app with a Python function', { type: 'web' }, PYTHON, 'web', undefined, undefined],
  ['Hono, offline', undefined, HONO, 'api', 'hono', 'hono_api'],
  ['Python, offline', undefined, PYTHON, 'api', 'fastapi', 'python_api'],
  [
    'scripts, offline',
    undefined,
    { ...PYTHON, 'requirements.txt': 'pandas' },
    undefined,
    undefined,
    undefined,
  ],
  ['anything, offline', undefined, { 'package.json': 'broken' }, undefined, undefined, undefined],
])('lays the contract of its kind into a folder: %s', async (_, row, files, appType, framework, contract) => {
  put(files);
  const found = await ensureAgentDocsWithContext(cloud(row), app());
  expect([found.appType, found.framework]).toEqual([appType, framework]);
  const contracts = found.written.filter((path) => path.startsWith('.brimlet/'));
  expect(contracts).toEqual(contract ? [`.brimlet/instructions/brimlet_${contract}_instruction.md`] : []);
  if (contract) expect(read('AGENTS.md')).toContain(`read \`${contracts[0]}\` completely`);
  // Neither cloud nor marker gives a name here, so the title is the fallback and the project
  // appears as the first eight characters of its id.
  if (!row) expect(read('AGENTS.md')).toMatch(/^# This app\n[\s\S]*\*\*Project:\*\* 01234567\n/);
});

it('renews a contract that differs from the shipped one', async () => {
  const path = '.brimlet/instructions/brimlet_hono_api_instruction.md';
  expect(await ensureHonoAppInstructions(folder, 'api-hono')).toEqual([path]);
  expect(await ensureHonoAppInstructions(folder, 'api')).toEqual([]);
  // Contracts don't follow the rule for stamped files: an edited one is overwritten and reported
  // as written again.
  put({ [path]: 'edited' });
  expect(await ensureHonoAppInstructions(folder, 'api')).toEqual([path]);
  expect(read(path)).toContain('`npm run openapi`');
  expect(await ensureHonoAppInstructions(folder, 'api-python')).toEqual([]);
  expect(await ensurePythonAppInstructions(folder, 'api-python', join(home, 'missing.md'))).toEqual([]);
});

it('ships skills that an agent can afford to read, each reference reachable from its index', () => {
  const files = new Map(agentDocFiles().map(({ rel, content }) => [rel, content]));
  const indexes = [...files].filter(([rel]) => rel.endsWith('/SKILL.md'));
  const linked = indexes.flatMap(([rel, text]) => {
    expect(text).toMatch(/^---\nname: \S+\ndescription: .+\n---\n/);
    // Counted in bytes, so a character outside ASCII weighs more than one. The limit is 6 × 1024.
    expect(Buffer.byteLength(text)).toBeLessThan(6_144);
    return [...text.matchAll(/\]\((reference\/[^)]+)\)/g)].map(([, to]) => `${dirname(rel)}/${to}`);
  });
  // Compares both directions at once: a link to a file that doesn't ship fails, and so does a
  // reference that no index links to. A reference linked twice fails as well, because duplicates
  // aren't removed.
  expect(linked.sort()).toEqual([...files.keys()].filter((rel) => rel.includes('/reference/')).sort());
});
