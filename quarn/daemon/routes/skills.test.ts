/*
 * Checks how skills are found, shown, installed and bundled into packs, against a test daemon and
 * a temporary home folder. A fake `npx` on the PATH logs each call and creates the skill it is
 * asked for, so nothing is downloaded. The tests share that folder and the log and have to run in
 * order: the install test expects no log at its start, and the pack test begins by deleting the
 * one it leaves.
 */
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { parseSkillFrontmatter } from '@/common/workspace/front-matter.pure';
import { skillsForTurn } from '@/quarn/daemon/memory/skill-index';
import { HELD, installList, mergeSkills, PACK_ROLES, packFor } from '@/quarn/daemon/memory/skill-packs';
import { startTestDaemon, type TestDaemon } from '@/test/daemon-client';

/** A project with skills of its own, and a `npx` that installs what it is told to. */
const home = mkdtempSync(join(tmpdir(), 'skills-'));
const project = join(home, 'shop');
const log = join(home, 'npx.log');
let daemon: TestDaemon;

const put = (path: string, text: string) => {
  mkdirSync(dirname(join(home, path)), { recursive: true });
  writeFileSync(join(home, path), text);
};

// HOME and PATH are set before the daemon starts. The fake `bin` comes first in PATH, so it wins
// over a real `npx`.
beforeAll(async () => {
  vi.stubEnv('HOME', home);
  vi.stubEnv('PATH', `${join(home, 'bin')}:${process.env.PATH}`);
  put('shop/.claude/skills/checks/SKILL.md', '---\nname: checks\ndescription: "Ours"\n---\n\n# Checks\n');
  put('shop/.claude/skills/checks/scripts/run.sh', 'echo');
  // 70,000 characters but 140,000 bytes, which shows further down that the limit of 60,000 counts
  // characters.
  put('shop/.claude/skills/checks/long.txt', 'é'.repeat(70_000));
  put('shop/.claude/skills/checks/dot.png', '\0\0');
  put('shop/.claude/skills/checks/data.bin', '\0\0');
  put('secret.txt', 'secret');
  // The link lies inside the skill but points outside it, so reading it would give away a file
  // that isn't part of the skill.
  symlinkSync(join(home, 'secret.txt'), join(project, '.claude/skills/checks/link.txt'));
  put('.claude/skills/checks/SKILL.md', '---\ndescription: Theirs\n---\n');
  put('.claude/skills/writing/SKILL.md', 'No head');
  put('.claude/skills/empty/notes.md', '');
  // Each call leaves one line in the log: every argument followed by a bar, then the working
  // directory. The loop picks the argument after `--skill` as the name. A file called `offline` in
  // the working directory makes any install fail as if there were no network, and `accessibility`
  // fails in any case. Otherwise the skill's file is created, along with a lock file that has a
  // hash for `find-skills` only.
  put(
    'bin/npx',
    `#!/bin/sh
printf '%s|' "$@" >> '${log}'; pwd >> '${log}'
for last; do [ "$before" = --skill ] && name=$last; before=$last; done
[ -f offline ] && { echo 'npm error code ENOTFOUND' >&2; exit 1; }
[ "$name" = accessibility ] && { echo '■  Failed to clone repository'; exit 1; }
mkdir -p ".claude/skills/$name" && touch ".claude/skills/$name/SKILL.md"
echo '{"skills": {"find-skills": {"computedHash": "abc"}}}' > skills-lock.json\n`,
  );
  chmodSync(join(home, 'bin/npx'), 0o755);
  daemon = await startTestDaemon();
});
afterAll(() => {
  daemon.stop();
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true });
});

const ask = async (path: string) => (await daemon.get(`/v1/skills${path}`)).body;
const here = `projectDir=${encodeURIComponent(project)}`;

test("a skill can be looked at before it is trusted; the project's copy comes first", async () => {
  // `checks` exists in both places but is listed once, and `empty` is left out because it has no
  // SKILL.md.
  expect((await ask(`?${here}`)).data).toEqual({ skills: ['checks', 'writing'] });
  const detail = (await ask(`/detail?name=checks&${here}`)).data;
  expect(detail).toMatchObject({
    description: 'Ours',
    body: '# Checks\n',
    global: false,
    hasExecutable: true,
  });
  // The order ignores case, so `SKILL.md` comes after `scripts`, and the link isn't listed.
  expect(detail.files.map(({ rel }: { rel: string }) => rel)).toEqual([
    'data.bin',
    'dot.png',
    'long.txt',
    'scripts',
    'scripts/run.sh',
    'SKILL.md',
  ]);
  // Without a project only the home folder is searched, so its own copy of `checks` turns up.
  expect((await ask('/detail?name=checks')).data).toMatchObject({ description: 'Theirs', global: true });
  expect((await ask('/detail?name=empty')).data).toMatchObject({ body: '', hasExecutable: false });

  const file = (rel: string) => ask(`/file?name=checks&rel=${encodeURIComponent(rel)}&${here}`);
  expect((await file('long.txt')).data).toEqual({ text: 'é'.repeat(60_000), truncated: true });
  // `dot.png` and `data.bin` hold the same two bytes; the extension makes one an image and leaves
  // the other refused.
  expect((await file('dot.png')).data).toEqual({ image: 'data:image/png;base64,AAA=', truncated: false });
  // Four steps up from the skill's folder lead to the temporary home, where `secret.txt` does
  // exist. It gets the same answer as a folder, a link, a binary file and a name that isn't there,
  // so the answer doesn't tell which it was.
  for (const rel of ['../../..', '../../../../secret.txt', 'link.txt', 'scripts', 'data.bin', 'none']) {
    expect((await file(rel)).error).toMatchObject({
      status: 404,
      message: expect.stringContaining('text we can show'),
    });
  }
});

test.each([
  ['/detail?name=../secret', 404, 'No skill called "../secret" on this computer.'],
  ['/detail', 400, '`name` is required.'],
  ['/pack', 400, '`projectDir` is required.'],
  ['/other', 405, 'Unsupported /skills route.'],
])('%s is refused', async (path, status, message) => {
  expect((await ask(path)).error).toMatchObject({ status, message });
});

test('heads are read as authors write them', () => {
  const head = (lines: string) => parseSkillFrontmatter(`---\n${lines}\n---\ntext`);
  // Keys are matched in any case, folded lines are joined by a space, and keys other than these
  // two are dropped.
  expect(head('name: a\nDescription: >-\n  one\n  two\nother: 1')).toEqual({
    name: 'a',
    description: 'one two',
  });
  expect(head('description: "one\n  two"\nother: 1')).toEqual({ description: 'one two' });
  // The colon inside the quotes belongs to the value, and a name left empty is left out.
  expect(head("description: 'it: works'\r\nname:")).toEqual({ description: 'it: works' });
  // A byte order mark and Windows line ends must not hide the head.
  const ofWindows = '\uFEFF---\r\nname: a\r\ndescription: b\r\n---\r\ntext';
  expect(parseSkillFrontmatter(ofWindows)).toEqual({ name: 'a', description: 'b' });
  // Text without a head and a head that is never closed both give nothing, rather than an error.
  expect([parseSkillFrontmatter('name: a'), parseSkillFrontmatter('---\nname: a')]).toEqual([{}, {}]);
});

test("a turn in an app's folder is told of the project's skills, and of those that are not there yet", async () => {
  put('shop/web/.brimlet-app', '{"appId": "a"}');
  // The turn starts in `shop/web`, yet finds the skills of `shop` above it. The blank name is
  // dropped. `later` and `../checks` keep only their names: no path means there is nothing to
  // read, and a name can't climb out of the skills folder.
  expect(await skillsForTurn(['checks', ' ', 'writing', 'later', '../checks'], join(project, 'web'))).toEqual(
    [
      { name: 'checks', description: 'Ours', path: join(project, '.claude/skills/checks/SKILL.md') },
      { name: 'writing', path: join(home, '.claude/skills/writing/SKILL.md') },
      { name: 'later' },
      { name: '../checks' },
    ],
  );
});

test('nothing is installed until the owner agrees', async () => {
  const install = (body: object) => daemon.post('/v1/skills/install', body);
  const { approvals } = daemon.daemon.parts;
  // The install request stays open until its approval is settled, so this waits for one to be
  // pending, settles it and hands it back for checking.
  const answer = async (allow: boolean) => {
    const [pending] = await vi.waitUntil(
      () => approvals.listPendingApprovals().length > 0 && approvals.listPendingApprovals(),
    );
    approvals.resolveApproval(pending!.id, allow);
    return pending;
  };
  const refused = install({ repo: "a/b'; touch x" });
  expect(await answer(false)).toMatchObject({
    summary: 'Install skill from "a/b\'; touch x" for every project on this computer',
    risk: 'high',
    reversible: false,
  });
  expect((await refused).body.error).toMatchObject({
    code: 'awaiting_approval',
    message: 'Installing a skill needs your approval in Brimlet.',
  });
  // The log is made by the first `npx` call, so its absence proves that none was made.
  expect(() => readFileSync(log)).toThrow('ENOENT');

  const allowed = install({ repo: "a/b'; touch x", skill: 'c d', projectDir: project });
  await answer(true);
  expect((await allowed).body.data).toEqual({ success: true, output: '' });
  // The repo arrives whole between two bars, so no shell has split it at the quote or the
  // semicolon. The line ends with the project, where the command ran.
  expect(readFileSync(log, 'utf8')).toBe(
    `skills|add|a/b'; touch x|--skill|c d|--agent|claude-code|-y|${project}\n`,
  );
  // Words that would act as switches are turned down before the owner is even asked: no approval
  // is left pending.
  for (const repo of ['--help', 'npx skills add --all']) {
    const odd = await install({ repo, projectDir: project });
    expect([odd.body.data.success, approvals.listPendingApprovals()]).toEqual([false, []]);
  }
});

test('packs are only read and installed', async () => {
  const put = (path: string, body: object) => daemon.put(path, body).then((answer) => answer.body.error);
  const fields = { projectDir: project };
  // The missing folder is reported before the wrong method.
  expect(await put('/v1/skills/pack', {})).toMatchObject({
    status: 400,
    message: '`projectDir` is required.',
  });
  expect(await put('/v1/skills/pack', fields)).toMatchObject({
    status: 405,
    message: 'Unsupported method for /skills/pack.',
  });
  expect(await put('/v1/skills', fields)).toMatchObject({
    status: 405,
    message: 'Unsupported /skills route.',
  });
});

test('the packs of a new project are fetched once, and say what failed', async () => {
  rmSync(log);
  const fresh = join(home, 'fresh');
  mkdirSync(fresh);
  expect((await ask(`/pack?projectDir=${fresh}`)).data).toEqual({
    status: 'idle',
    projectDir: fresh,
    skills: [],
  });
  const start = () =>
    daemon.page.post('/v1/skills/pack', { projectDir: fresh }).then(({ body }) => body.data);
  // Two starts at once share one job, as the equal start times show.
  const [first, second] = await Promise.all([start(), start()]);
  expect([first.status, second.startedAt]).toEqual(['running', first.startedAt]);
  // `start` has to be awaited before this, or the end time of the job before would be taken for
  // the new one's.
  const end = async () => {
    await vi.waitUntil(async () => (await ask(`/pack?projectDir=${fresh}`)).data.endedAt);
    return (await ask(`/pack?projectDir=${fresh}`)).data;
  };
  const { status, skills } = await end();
  // One failed skill makes the whole job `failed`, though the others were still installed.
  expect([status, skills.length]).toEqual(['failed', installList(PACK_ROLES).length]);
  expect(skills[0]).toMatchObject({ skill: 'find-skills', state: 'installed', hash: 'abc' });
  const failed = skills.filter(({ state }: { state: string }) => state === 'failed');
  expect(failed).toMatchObject([{ skill: 'accessibility', error: 'Failed to clone repository' }]);
  expect(readFileSync(log, 'utf8').trim().split('\n')).toHaveLength(skills.length);

  // With the last missing skill put there by hand, nothing is left to fetch and every skill counts
  // as present.
  put('fresh/.claude/skills/accessibility/SKILL.md', '');
  await start();
  expect(await end()).toMatchObject({ status: 'done', skills: skills.map(() => ({ state: 'present' })) });

  // Without the internet one try is enough to know, and to say why.
  rmSync(log);
  // Without the folder every skill is missing again, so a single line in the log means that the
  // job gave up after its first try. All skills are marked as failed, but only one carries the
  // reason.
  rmSync(join(fresh, '.claude'), { recursive: true });
  put('fresh/offline', '');
  await start();
  const offline = (await end()).skills as { state: string; error?: string }[];
  expect(new Set(offline.map(({ state }) => state))).toEqual(new Set(['failed']));
  expect(offline.flatMap(({ error }) => error ?? [])).toEqual([expect.stringContaining('internet')]);
  expect(readFileSync(log, 'utf8').trim().split('\n')).toHaveLength(1);
});

test('packs hold what their roles may use, and never a second way to do what Brimlet does', async () => {
  const { roles, version } = (await ask('/packs')).data;
  expect([Object.keys(roles), version]).toEqual([[...PACK_ROLES], 1]);
  const holders = (skill: string) => PACK_ROLES.filter((role) => roles[role].includes(skill));
  expect(holders('accessibility')).toHaveLength(3);
  // It is about a library that isn't there yet.
  expect(holders('brimlet-sdk')).toEqual([]);
  // Words for deploying, pushing and setting up databases; neither a skill's name nor the reason
  // given for it may contain one.
  const taken =
    /vercel deploy|eas build|eas submit|git push|database_url|connection string|provision|migrate deploy|wrangler|psql/;
  for (const role of PACK_ROLES) {
    const pack = packFor(role);
    expect(roles[role].slice(0, 1)).toEqual(['brimlet']);
    expect(roles[role]).toContain('find-skills');
    expect(new Set(roles[role]).size).toBe(roles[role].length);
    // `devops` is the one role without skills of its own tier.
    expect(pack.some(({ tier }) => tier === 'role')).toBe(role !== 'devops');
    for (const { skill, reason } of pack) {
      expect(`${skill} ${reason}`.toLowerCase()).not.toMatch(taken);
      expect(HELD).not.toHaveProperty(skill);
    }
  }
  // The first list keeps its order, and `brimlet`, which is in both, appears once.
  expect(mergeSkills(['mine', 'brimlet'], ['brimlet', 'find-skills'])).toEqual([
    'mine',
    'brimlet',
    'find-skills',
  ]);
});
