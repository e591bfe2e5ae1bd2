/*
 * Tests the files, sub-agents and skills of a workspace against a real file system. Each test gets
 * a fresh temporary folder as its home, so paths under `~/Brimlet` resolve there and not in the
 * home of whoever runs it. The tests call the functions directly, without the page channels, and
 * check the result both through them and on disk. Skills are installed by a small shell script
 * that stands in for `npx`.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  bootstrapProject,
  checkProjectExists,
  initializeProject,
  listAgentFiles,
  listDirectoryFiles,
  readAgentFile,
  readFileContent,
  writeAgentFile,
} from './agent-files';
import {
  checkNodeAvailable,
  installSkill,
  listInstalledSkills,
  listLocalSkills,
  uninstallSkill,
} from './skills';
import {
  copySubAgentImage,
  deleteSubAgent,
  getSubAgent,
  initializeSubAgent,
  listSubAgentFiles,
  listSubAgents,
  readSubAgentFile,
  readSubAgentImageAsDataUrl,
  saveSubAgent,
} from './sub-agents';

/**
 * `toThrow` looks for this text within the message, so rewording the error breaks these tests.
 */
const DENIED = 'Access denied: path must be within the Brimlet workspace';

let home: string;
let project: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'workspace-'));
  project = join(home, 'Brimlet/projects/p');
  // Node finds the home folder by `HOME` on Unix and by `USERPROFILE` on Windows, so both are set.
  vi.stubEnv('HOME', home);
  vi.stubEnv('USERPROFILE', home);
  vi.spyOn(console, 'log').mockReturnValue();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  // Links are removed as links and not followed, so a test may link back to `home` or to another
  // folder.
  rmSync(home, { recursive: true });
});

const write = (path: string, content: string) => {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
};
const read = (path: string) => readFileSync(path, 'utf8');

test('sets a project up once and leaves alone what is there', async () => {
  expect(await checkProjectExists('p')).toMatchObject({ exists: false, hasDirectories: false });
  await initializeProject('p');
  // Folders alone don't make a project exist: after `initializeProject` there are directories but
  // 0 of the 8 core files, one for each `project` row in `AGENT_FILES`.
  const empty = { exists: false, hasDirectories: true, coreFilesCount: 0, totalCoreFiles: 8 };
  expect(await checkProjectExists('p')).toEqual({ path: project, ...empty });

  // Both are written before the bootstrap, which has to keep them and add only what is missing,
  // such as `.env.local`.
  write(join(project, 'SOUL.md'), 'mine');
  write(join(project, '.env'), 'KEY=1');
  await bootstrapProject('p');
  expect(await checkProjectExists('p')).toMatchObject({ exists: true, coreFilesCount: 8 });
  expect(read(join(project, 'SOUL.md'))).toBe('mine');
  expect(read(join(project, '.env'))).toBe('KEY=1');
  expect(read(join(project, '.env.local'))).toBe('# .env.local — Project environment variables\n');

  rmSync(join(project, 'AGENTS.md'));
  expect(await readAgentFile('p', 'AGENTS.md')).toMatch(/^# AGENTS\.md/);
  // Reading the missing `AGENTS.md` gave its template but did not put the file back, so the count
  // falls from 8 to 7.
  expect((await checkProjectExists('p')).coreFilesCount).toBe(7);
  rmSync(join(project, 'BOOTSTRAP.md'));
  // `AGENTS.md` was removed as well, yet the list reports only `BOOTSTRAP.md` as missing.
  const missing = (await listAgentFiles('p')).filter(({ exists }) => !exists);
  expect(missing.map(({ filename }) => filename)).toEqual(['BOOTSTRAP.md']);
});

test('edits any file of the project and none outside it', async () => {
  // No template exists for this name, and a file that isn't there reads as empty.
  expect(await readAgentFile('p', '.env.local')).toBe('');
  await writeAgentFile('p', 'memory/day.md', 'notes');
  expect(await readAgentFile('p', 'memory/day.md')).toBe('notes');
  // Taken for empty, it would be written over.
  await expect(readAgentFile('p', 'memory')).rejects.toThrow('EISDIR');

  write(join(home, 'secret'), 'old');
  // The third name looks as if it lay within the project and leaves it only through this link, so
  // comparing the text of paths would not catch it. The first climbs from `Brimlet/projects/p`
  // three levels up to `home`.
  symlinkSync(home, join(project, 'way-out'));
  for (const name of ['../../../secret', join(home, 'secret'), 'way-out/secret']) {
    await expect(readAgentFile('p', name), name).rejects.toThrow(DENIED);
    await expect(writeAgentFile('p', name, 'new'), name).rejects.toThrow(DENIED);
  }
  // An id has to name one folder directly under `projects`: the empty one would mean `projects`
  // itself, `..` its parent, and `a/b` something deeper.
  for (const id of ['', '..', '../..', 'a/b']) await expect(listAgentFiles(id), id).rejects.toThrow(DENIED);
  expect(read(join(home, 'secret'))).toBe('old');
});

test('shows the files of the workspace', async () => {
  write(join(project, 'a.txt'), 'hello');
  write(join(project, 'skills/pdf/SKILL.md'), '');
  write(join(project, '.git/config'), '');
  // The zero byte makes it count as binary.
  write(join(project, 'binary'), 'a\0b');
  write(join(project, 'large'), 'x'.repeat(3 * 1024 * 1024));
  symlinkSync(join(project, 'skills'), join(project, 'abilities'));
  // `BrimletOld` begins like `Brimlet`, so a check that compares only the beginning of the path
  // would let it through.
  symlinkSync(join(home, 'BrimletOld'), join(project, 'old'));
  write(join(home, 'BrimletOld/a'), '');
  const names = (await listDirectoryFiles('~/Brimlet/projects/p')).map(({ relativePath }) => relativePath);
  // Folders come before files, each group sorted by path. The link `abilities` stays within the
  // workspace and is followed; `old` leads out and is listed without its content. `.git` does not
  // appear.
  expect(names).toEqual([
    'abilities',
    'abilities/pdf',
    'old',
    'skills',
    'skills/pdf',
    'a.txt',
    'abilities/pdf/SKILL.md',
    'binary',
    'large',
    'skills/pdf/SKILL.md',
  ]);
  expect(await readFileContent('~/Brimlet/projects/p/a.txt')).toBe('hello');
  expect(await readFileContent(join(project, 'binary'))).toBe('// Binary file — cannot display');
  // 3 × 1024 × 1024 bytes are shown as 3.0 MB.
  expect(await readFileContent(join(project, 'large'))).toBe('// File too large to display (3.0 MB)');
  for (const path of ['~/BrimletOld/a', '~/Brimlet/../BrimletOld/a']) {
    await expect(readFileContent(path)).rejects.toThrow(DENIED);
    await expect(listDirectoryFiles(path)).rejects.toThrow(DENIED);
  }
});

test('keeps sub-agents with their files and picture', async () => {
  // A name is text, also where it looks like a place to fill in.
  await initializeSubAgent('p', 'ada', 'Ada {domain} $&', 'finance');
  const folder = join(project, 'agents/ada');
  expect(read(join(folder, 'IDENTITY.md'))).toContain('**Name:** Ada {domain} $&\n- **Domain:** finance\n');
  expect((await listSubAgentFiles('p', 'ada')).every(({ exists }) => exists)).toBe(true);
  write(join(folder, 'SOUL.md'), 'mine');
  // A second setup with another name and domain must not touch files that exist.
  await initializeSubAgent('p', 'ada', 'Ada', 'law');
  expect(read(join(folder, 'SOUL.md'))).toBe('mine');
  rmSync(join(folder, 'IDENTITY.md'));
  // Once the file is gone, the bare template is answered, without the name given at setup.
  expect(await readSubAgentFile('p', 'ada', 'IDENTITY.md')).toContain('{agentName}');

  // The folder has its files by now but no `config.json`, so it isn't listed yet.
  expect(await listSubAgents('p')).toEqual([]);
  // Only two fields are given; the cast lets the test leave out the others, which reading fills
  // with defaults, such as the provider checked below.
  const record = (id: string, createdAt: string) => ({ id, createdAt }) as Parameters<typeof saveSubAgent>[1];
  await saveSubAgent('p', record('ada', '2026-01-01T00:00:00.000Z'));
  await saveSubAgent('p', record('bob', '2026-01-02T00:00:00.000Z'));
  // Copied by hand, it is an agent of its own.
  write(join(project, 'agents/eve/config.json'), '{"id": "ada"}');
  // `bob` is a day newer than `ada`. `eve` has no date and comes last, under the name of its
  // folder and not the stored `ada`.
  expect((await listSubAgents('p')).map(({ id }) => id)).toEqual(['bob', 'ada', 'eve']);
  expect(await getSubAgent('p', 'ada')).toMatchObject({ provider: 'openrouter', imageUrl: null });

  write(join(home, 'Photo.JPG'), 'jpg');
  write(join(folder, 'avatar.png'), 'the one before');
  // The ending is put in lower case, and the `avatar.png` from before must not be the picture read
  // next: `anBn` is base64 for the bytes `jpg`.
  expect(await copySubAgentImage('p', 'ada', join(home, 'Photo.JPG'))).toBe(join(folder, 'avatar.jpg'));
  expect(await readSubAgentImageAsDataUrl('p', 'ada')).toBe('data:image/jpeg;base64,anBn');

  // From `agents`, `..` would be the whole project.
  await expect(deleteSubAgent('p', '..')).rejects.toThrow(DENIED);
  await deleteSubAgent('p', 'ada');
  expect(await getSubAgent('p', 'ada')).toBeNull();
  expect(await readSubAgentImageAsDataUrl('p', 'ada')).toBeNull();
});

test('installs, lists and removes skills with the tool for it', async () => {
  const bin = join(home, 'bin');
  // Answers `--version`, so that the tool counts as available, and otherwise prints its arguments
  // with a `|` after each. `remove` then fails with a message; anything else makes a skill under
  // `.agents/skills` and a link to it in `skills`.
  write(
    join(bin, 'npx'),
    `#!/bin/sh
[ "$1" = --version ] && exit
printf '%s|' "$@"
[ "$2" = remove ] && { echo; echo '■  No such skill'; exit 1; }
mkdir -p .agents/skills/pdf skills && ln -s ../.agents/skills/pdf skills/pdf
printf -- '---\\nname: pdf-tools\\ndescription: |\\n  Reads\\n  PDFs\\n---\\n' > skills/pdf/SKILL.md\n`,
  );
  chmodSync(join(bin, 'npx'), 0o755);
  vi.stubEnv('SHELL', '/bin/sh');
  // The script's folder comes first, so it is found before a real `npx`; the other two hold
  // `mkdir` and `ln`, which it needs.
  vi.stubEnv('PATH', `${bin}:/usr/bin:/bin`);

  expect(await checkNodeAvailable()).toBe(true);
  const folder = join(project, 'agents/ada');
  // The empty skill name adds no argument, which asks for all skills of the repository. The quote
  // in its name has to arrive unchanged.
  expect(await installSkill(folder, "o'neil/skills", '')).toEqual({
    success: true,
    output: "skills|add|o'neil/skills|--agent|openclaw|-y|",
  });
  // The description takes two lines in the front matter and is joined into one.
  const skill = { name: 'pdf-tools', description: 'Reads PDFs' };
  expect(await listLocalSkills(folder)).toMatchObject([{ ...skill, path: join(folder, 'skills/pdf') }]);
  // The skill is found in both folders, through the link and directly, but listed once.
  expect(await listInstalledSkills(folder)).toMatchObject([skill]);
  // A sub-agent's skills don't count as the project's, though its folder lies within it.
  expect(await listInstalledSkills(project)).toEqual([]);
  // Newer versions of the tool make no links.
  write(join(project, 'skills/invoices/SKILL.md'), '');
  // An empty `SKILL.md` gives no name, so the folder's is used.
  expect(await listInstalledSkills(project)).toMatchObject([{ name: 'invoices' }]);
  expect(await uninstallSkill(folder, 'pdf')).toMatchObject({ success: false, error: 'No such skill' });
  // A name that reads like an option must not reach the tool as one; the empty output shows none
  // of the arguments that the script would print.
  expect(await uninstallSkill(folder, '--all')).toMatchObject({ success: false, output: '' });
});
