/*
 * Checks which paths, commands and request rates the security policy lets through, against a real
 * home folder on disk, since links and existing files change the verdicts. Before each test a new
 * temporary home is made and the environment pointed at it; `policy()` then builds the default
 * rules for that home. Most tests hand such a policy, with some lists replaced, to a
 * BridgeSecurity and compare its verdicts, sometimes swapping the policy halfway. The last ones
 * merge saved settings into the defaults and look at the result.
 */
import { mkdirSync, mkdtempSync, realpathSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, sep } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { defaultSecurityPolicy, mergeSecurityPolicy } from '@/common/bridge/security-defaults.pure';
import { onPlatform } from '@/test/on-platform';
import { BridgeSecurity, fitsNoFile, resolvePath } from './bridge-security';

let home: string;
/**
 * A function, since `home` has no value until `beforeEach` has run, and gets a new one for each
 * test.
 */
const policy = () => defaultSecurityPolicy(home, sep);

beforeEach(() => {
  // The temp folder can itself lie behind a link, as on macOS. With that resolved first, a path as
  // written and its real form differ only where a test makes a link.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'bridge-home-')));
  // `homedir()` reads HOME on POSIX systems and USERPROFILE on Windows, so both are set.
  process.env.HOME = home;
  process.env.USERPROFILE = home;
  mkdirSync(join(home, 'Documents'));
  mkdirSync(join(home, '.ssh'));
  writeFileSync(join(home, '.ssh', 'id_rsa'), 'key');
});

test('keeps file paths to the allowed folders and out of the protected ones', () => {
  const security = new BridgeSecurity(policy());
  const verdicts = (paths: string[]) => paths.map((path) => security.validateFilePath(path).reason);
  const outside = (path: string) => `Path not in allowed list: ${path}`;
  expect(
    verdicts([
      '~/Documents/notes.txt',
      `${home}/Documents/new/deep/file`,
      '%USERPROFILE%/Downloads/a.txt',
      '~/Documents',
      '~/Documents/../.ssh/id_rsa',
      '~/.env.local',
      '/etc/passwd',
      '~/Documents/../secret',
    ]),
  ).toEqual([
    undefined,
    undefined,
    undefined,
    outside('~/Documents'),
    `Path is blocked: ${home}/.ssh/**`,
    `Path is blocked: ${home}/.env*`,
    outside('/etc/passwd'),
    outside('~/Documents/../secret'),
  ]);
  // An empty allowed list means no limit, so only the blocked list decides here. `.env*` covers
  // one level: behind the prefix `.env` the rest `/inside` holds a separator, so that file is
  // open.
  security.updatePolicy({ ...policy(), allowedPaths: [] });
  expect(verdicts(['/etc/hosts', '~/.env/inside', '~/.ssh/id_rsa', '~/.ssh'])).toEqual([
    undefined,
    undefined,
    `Path is blocked: ${home}/.ssh/**`,
    // Moved away as a whole, its files would lie open.
    `Path is blocked: ${home}/.ssh/**`,
  ]);
});

// `~/Documents/v` opens `v` and `v/a`, because a separator follows the name, but not `v-private`.
// The blocked `~/Documents/v/key` is a bare prefix and so closes `v/keys/a` too.
test('what is allowed ends with its name, what is protected only begins with it', () => {
  const allowedPaths = ['~/Documents/v', '~/Work/', '~/Notes/a*'];
  const security = new BridgeSecurity({ ...policy(), allowedPaths, blockedPaths: ['~/Documents/v/key'] });
  const isOpen = (path: string) => security.validateFilePath(path).valid;
  const open = ['~/Documents/v', '~/Documents/v/a', '~/Work/a', '~/Notes/abc'];
  expect(open.filter(isOpen)).toEqual(open);
  expect(['~/Documents/v-private/a', '~/Documents/v.txt', '~/Documents/v/keys/a'].filter(isOpen)).toEqual([]);

  // `git` needs a blank, an operator or the end of the line behind it. `npm run ` ends with a
  // blank of its own, so whatever follows it is accepted.
  security.updatePolicy({ ...policy(), allowedCommands: ['git', 'npm run '] });
  const runs = (command: string) => security.validateCommand(command).valid;
  const allowed = ['git', 'git log', 'git;git log', 'git>log', 'npm run build'];
  expect(allowed.filter(runs)).toEqual(allowed);
  expect(['gitk', 'git-shell x', 'git"k"', 'git/../sh', 'git log; gitk'].filter(runs)).toEqual([]);
});

test('a folder that was chosen on a Mac is open, or protected, whichever way its name is spelled', async () => {
  // NFD writes the "ä" as two signs, a letter and its mark, while the literal in `asked` has one.
  const chosen = '~/Verträge'.normalize('NFD');
  const security = new BridgeSecurity({ ...policy(), allowedPaths: [`${chosen}/**`] });
  const isOpen = (path: string) => security.validateFilePath(path).valid;
  const asked = ['~/Verträge/a.pdf', `${chosen}/a.pdf`];
  // The guard was built before the platform changed. That works because patterns are read anew at
  // each check, so both the entry and the path are normalized under `darwin`.
  expect(await onPlatform('darwin', () => asked.map(isOpen))).toEqual([true, true]);
  const shut = new BridgeSecurity({ ...policy(), blockedPaths: [`${chosen}/**`] });
  const isNamed = (path: string) => shut.findBlockedPathReference(`cat ${path}`) !== undefined;
  expect(await onPlatform('darwin', () => asked.map(isNamed))).toEqual([true, true]);
  // Elsewhere these are two folders.
  expect(asked.map(isOpen)).toEqual([false, true]);
});

test('Brimlet’s own folder is open by either of its names, and closed once its owner took it from the list', () => {
  const asked = ['~/brimlet/acme/shop/a.ts', '~/Brimlet/projects/p/a.md', '~/brimlet-old/a', '~/BRIMLET/a'];
  const open = (allowedPaths: string[]) => {
    const security = new BridgeSecurity({ ...policy(), allowedPaths });
    return asked.filter((path) => security.validateFilePath(path).valid);
  };
  const own = asked.slice(0, 2);
  // Each spelling leaves nothing, `/` or stars behind the folder's name, so it is taken for both
  // folders. `brimlet-old` and `BRIMLET` still stay closed.
  for (const entry of [`${home}/Brimlet/**`, '~/Brimlet', '~\\brimlet\\**'])
    expect(open([entry])).toEqual(own);
  expect(open(policy().allowedPaths)).toEqual(own);
  expect(open(policy().allowedPaths.slice(0, 3))).toEqual([]);
  expect(open(['~/Brimlet/projects/**'])).toEqual([asked[1]]);
});

// `*` leaves an empty prefix and one level, but an absolute path has a separator in it, so nothing
// fits. `**` has the same empty prefix without that limit and fits everything.
test('an entry that is no whole path fits no file', () => {
  const idle = ['*.csv', 'letter.md', 'Documents', '~/Documents/*.csv', '/srv/**/keys', '*'];
  expect(idle.filter((entry) => !fitsNoFile(entry))).toEqual([]);
  const { allowedPaths, blockedPaths } = policy();
  const whole = [...allowedPaths, ...blockedPaths, '**', '~', '/', '~/Notes/a*', '~\\Keys\\**'];
  expect(whole.filter(fitsNoFile)).toEqual([]);
});

test('names are told where the files behind them may be read', () => {
  const security = new BridgeSecurity({
    ...policy(),
    allowedPaths: ['~/Documents/**', '~/Work/*', '~/Notes/a*'],
  });
  const open = (names: 'folder' | 'tree') =>
    ['~/Documents', '~/Documents/', '~/Work', '~/Notes', '~/.ssh', '~', '~/Doc'].filter(
      (path) => security.validateFilePath(path, names).valid,
    );
  expect(open('folder')).toEqual(['~/Documents', '~/Documents/', '~/Work']);
  expect(open('tree')).toEqual(['~/Documents', '~/Documents/']);
});

test('a path of Windows below the home folder is the same file on every system, for files and for rules', () => {
  const cases = {
    '~\\notes\\a.txt': 'notes/a.txt',
    '%USERPROFILE%\\notes\\a.txt': 'notes/a.txt',
    '%UserProfile%/notes/a.txt': 'notes/a.txt',
    '~/notes/a.txt': 'notes/a.txt',
    '%USERPROFILE%': '',
    '~\\notes\\..\\.ssh\\id_rsa': '.ssh/id_rsa',
  };
  for (const [path, file] of Object.entries(cases)) expect(resolvePath(path)).toBe(join(home, file));
  // On POSIX a backslash is a legal sign in a file name, so behind `~/` it must stay as it is.
  if (sep === '/') expect(resolvePath('~/a\\b')).toBe(`${home}/a\\b`);
  const blockedPaths = ['~\\Keys\\**', '%USERPROFILE%\\Safe\\**'];
  const security = new BridgeSecurity({ ...policy(), allowedPaths: [], blockedPaths });
  const paths = ['~/Keys/a', '~\\Keys\\a', '~/Safe/a'];
  expect(paths.filter((path) => security.validateFilePath(path).valid)).toEqual([]);
});

// `keys/id_rsa` and `system/passwd` both pass as written. Their real forms, in `.ssh` and under
// `/etc`, are what get them refused.
test('a link inside an allowed folder opens nothing beyond it', () => {
  symlinkSync(join(home, '.ssh'), join(home, 'Documents', 'keys'));
  symlinkSync('/etc', join(home, 'Documents', 'system'));
  const security = new BridgeSecurity(policy());
  expect(security.validateFilePath('~/Documents/keys/id_rsa').reason).toMatch(/^Path is blocked/);
  expect(security.validateFilePath('~/Documents/system/passwd').reason).toMatch(/^Path not in allowed list/);
  expect(security.validateCommand('cat ~/Documents/keys/id_rsa').valid).toBe(false);
});

// The real form of the allowed prefix is the other disk's folder, with its closing separator put
// back, and the real form of `a.txt` lies beneath it. Comparing that with the written prefix alone
// would close the folder.
test('an allowed folder may itself be a link to another disk', () => {
  const disk = mkdtempSync(join(tmpdir(), 'bridge-disk-'));
  symlinkSync(disk, join(home, 'Downloads'));
  expect(new BridgeSecurity(policy()).validateFilePath('~/Downloads/a.txt').valid).toBe(true);
});

// Each row holds a command and its expected reason. `.ssh` without a slash counts because
// `beforeEach` made that folder; `.env` doesn't exist in this home, so it passes as a piece of
// code.
test('refuses commands by their words and by the protected paths they name', () => {
  const security = new BridgeSecurity(policy());
  const blocked = (word: string) => `Command contains blocked pattern: ${word}`;
  const names = (token: string) => `Command references a protected path: ${token}`;
  const cases: [string, string | undefined][] = [
    ['ls -la', undefined],
    ['cd /usr/local/bin', undefined],
    ['cat ~/Documents/notes.txt', undefined],
    ['cat ~/.ssh/id_rsa', names('~/.ssh/id_rsa')],
    [`cat "${home}/.ssh/id_rsa"`, names(`${home}/.ssh/id_rsa`)],
    ["import os; os.system('cat ~/.aws/credentials')", names('~/.aws/credentials')],
    ['cat "$HOME"/.ssh/id_rsa', names('$HOME/.ssh/id_rsa')],
    ['cat .ssh/id_rsa', names('.ssh/id_rsa')],
    ['cd .ssh; cat id_rsa', names('.ssh')],
    ['cd Documents; cat .env', undefined],
    ['cd ~/.ssh && cat id_rsa', names('~/.ssh')],
    ['const { env } = process; env.HOME + "/x".env', undefined],
    ['sudo SHUTDOWN -h now', blocked('shutdown')],
    ['dd  \tif=/dev/zero', blocked('dd if=')],
    ['rm -rf /tmp/some-project', blocked('rm -rf /')],
  ];
  expect(cases.map(([command]) => [command, security.validateCommand(command).reason])).toEqual(cases);

  // Relative paths are judged from the folder the command runs in, and `/srv/.ssh` isn't
  // protected.
  expect(security.validateCommand('cat .ssh/id_rsa', '/srv').valid).toBe(true);

  security.updatePolicy({ ...policy(), allowedCommands: ['git'] });
  expect(security.validateCommand(' GIT status').valid).toBe(true);
  expect(security.validateCommand('ls -la').reason).toBe('Command not in allowed list: ls -la');
  const isAllowed = (command: string) => security.validateCommand(command).valid;
  // Every command in a line must be allowed, not just the first. Backticks run even within double
  // quotes, and in the last line the escaped quote opens nothing, so its `;` does separate.
  const others = [
    'git log; ls',
    'git log | sh',
    'git log\nls',
    'git add $(ls)',
    'git add "`ls`"',
    'git log & ls',
    'git log \\"; ls "a"',
  ];
  expect(others.filter(isAllowed)).toEqual([]);
  // Separators in a quoted message start no command. The `>&1` is taken out before the split, or
  // its `&` would leave `1` as a command, and the empty rest behind a closing `&` is dropped.
  const own = [
    'git add . && git commit',
    'git commit -m "a; b & c"',
    'git add ~/a*',
    'git log 2>&1 | git x',
    'git log &',
  ];
  expect(own.filter(isAllowed)).toEqual(own);
});

// Names are replaced by single signs before the text is split at blanks, the longest first. Were
// `Mes clients` replaced before `Mes clients privés`, the latter would break at its last blank and
// be missed.
test('a protected folder is found in a command whatever its name holds, and however that is quoted', () => {
  const closed = ['Mes clients/Dupont Éloïse', 'Mes clients privés', "Lefèvre & Fils (d'été)"];
  for (const name of [...closed, 'Mes clients/Martin']) mkdirSync(join(home, name), { recursive: true });
  const blockedPaths = closed.map((name) => `~/${name}/**`);
  const security = new BridgeSecurity({ ...policy(), blockedPaths });
  const isOpen = (command: string) => security.validateCommand(command).valid;
  const refused = [
    'cat "Mes clients/Dupont Éloïse/a.md"',
    'cat ~/Mes\\ clients/Dupont\\ Éloïse/a.md',
    `cat ${home}/Mes" "clients/'Dupont Éloïse'/a.md`,
    "cd 'Mes clients/Dupont Éloïse' && cat a.md",
    'cat "Mes clients privés/a.md"',
    `open('${home}/Mes clients/Dupont Éloïse/a.md').read()`,
    `cat "Lefèvre & Fils (d'été)/a.md"`,
    "cat Lefèvre\\ \\&\\ Fils\\ \\(d\\'été\\)/a.md",
  ];
  expect(refused.filter(isOpen)).toEqual([]);
  // The parent and the sibling of a protected folder stay open. `Dupont Éloïse` has no slash and
  // doesn't lie directly in the home folder, so in the `echo` it is only text.
  const open = ['ls "Mes clients"', 'cat "Mes clients/Martin/a.md"', 'echo "Dupont Éloïse & Fils"'];
  expect(open.filter(isOpen)).toEqual(open);
});

test('accepts as many requests a minute as the policy says; refused ones do not count', () => {
  const security = new BridgeSecurity({ ...policy(), rateLimitPerMinute: 2 });
  const at = (now: number) => security.checkRateLimit(now).allowed;
  // At 60 000 the request of 0 has left the window, which frees one place; had the refusals at 20
  // and 59 999 counted, there would be none. At 60 001 those of 10 and 60 000 fill the limit of 2
  // again.
  expect([at(0), at(10), at(20), at(59_999), at(60_000), at(60_001)]).toEqual([
    true,
    true,
    false,
    false,
    true,
    false,
  ]);
  // The clock was an hour ahead.
  expect(at(-3_600_000)).toBe(true);
});

test('of a saved policy, what can’t be read is as it is by default', () => {
  // The null and the word fall back to the defaults. Within the list only the 7 is dropped, and
  // `git push` joins the default commands.
  const saved = { allowedPaths: null, rateLimitPerMinute: 'often', blockedCommands: [7, 'git push'] };
  const { blockedCommands } = policy();
  expect(mergeSecurityPolicy(policy(), saved)).toEqual({
    ...policy(),
    blockedCommands: [...blockedCommands, 'git push'],
  });
  expect(mergeSecurityPolicy(policy(), 'none')).toEqual(policy());
});

// An empty list means no limit, so an unreadable one must not end up empty. From `['', 7]` the
// paths return to their defaults and no command is allowed, not even `7`, while a list saved as
// empty does lift the limit.
test.each([
  { saved: ['', 7], paths: undefined, open: [] },
  { saved: ['git', null], paths: ['git'], open: ['git status'] },
  { saved: [], paths: [], open: ['ls', '7', 'git status'] },
])('a saved limit stays one, also where it can’t be read: $saved', ({ saved, paths, open }) => {
  const merged = mergeSecurityPolicy(policy(), { allowedPaths: saved, allowedCommands: saved });
  expect(merged.allowedPaths).toEqual(paths ?? policy().allowedPaths);
  const security = new BridgeSecurity(merged);
  expect(['ls', '7', 'git status'].filter((line) => security.validateCommand(line).valid)).toEqual(open);
});

test('a saved policy can add to what is refused or asked, never take from it', () => {
  const merged = mergeSecurityPolicy(policy(), {
    requireApprovalFor: ['shell.runCommand', 'clipboard.readText'],
    blockedPaths: [],
    allowedPaths: [],
    rateLimitPerMinute: 10,
  });
  // `shell.runCommand` is already among the defaults and isn't listed twice.
  expect(merged.requireApprovalFor).toEqual([...policy().requireApprovalFor, 'clipboard.readText']);
  // Clearing the blocked paths has no effect, whereas the allowed paths and the rate limit are the
  // owner's to change and are taken as saved.
  expect(merged).toMatchObject({
    blockedPaths: policy().blockedPaths,
    allowedPaths: [],
    rateLimitPerMinute: 10,
  });
});
