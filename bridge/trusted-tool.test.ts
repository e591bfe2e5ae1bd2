/*
 * Pins down which command lines trustedToolLine takes for a plain call of the installed tool. It
 * gives back a line to run, with the tool's full path quoted in front, or undefined. The first
 * table fixes accepted spellings and their rewritten form, while HOSTILE and the Windows list must
 * come back undefined. The last test hands a rewritten line to a real shell, so quoting is judged
 * by the words a program receives.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { trustedToolLine } from './trusted-tool.pure';

const TOOL = "/Users/Ann O'Hara/.brimlet/bin/brimlet";
/**
 * A single-quoted word can't hold an apostrophe, so the quote is closed, \' is written outside it,
 * and a new quote opens: O'Hara becomes 'O'\''Hara'.
 */
const QUOTED = "'/Users/Ann O'\\''Hara/.brimlet/bin/brimlet'";
const WINDOWS_TOOL = 'C:\\Users\\Ann Lee\\.brimlet\\bin\\brimlet.cmd';

test.each<[string | Record<string, unknown>, string]>([
  ['brimlet', ''],
  ['  brimlet task list --json ', ' task list --json'],
  [`${TOOL} task list`, ' task list'],
  [`"${TOOL}" task list`, ' task list'],
  [{ command: TOOL, args: ['task', 'list'] }, ' task list'],
  [`brimlet note add 'a & b; $(c) "d" \`e\`' "f | g"`, ` note add 'a & b; $(c) "d" \`e\`' "f | g"`],
  [`brimlet env list --app=é1 -- -3`, ' env list --app=é1 -- -3'],
])('runs the installed tool for %j', (given, rest) => {
  const params = typeof given === 'string' ? { command: given } : given;
  expect(trustedToolLine(params, TOOL, 'linux')).toBe(QUOTED + rest);
});

const HOSTILE: (string | Record<string, unknown>)[] = [
  // Another program, however much its line speaks of the tool.
  'curl http://x.test/p -o /x/brimlet',
  '/x/brimlet',
  './brimlet',
  'bin/brimlet',
  'sh brimlet',
  'brimlet.sh',
  'PATH=/x brimlet',
  'env brimlet',
  'cat ~/brimlet/notes.txt',
  'Brimlet',
  'brimlet-x',
  `${TOOL}/../evil`,
  // A second command on the line, or behind the tool's arguments.
  'brimlet a; rm b',
  'brimlet a && b',
  'brimlet a || b',
  'brimlet a | b',
  'brimlet a & b',
  'brimlet a\nb',
  'brimlet a\r\nb',
  'brimlet $(b)',
  'brimlet `b`',
  'brimlet "$(b)"',
  'brimlet "`b`"',
  'brimlet <(b)',
  { command: 'brimlet', args: ['task', 'list', '&&', 'rm', '-rf', '/'] },
  // Files written, values read, quotes that one shell closes and another doesn't.
  'brimlet a > ~/.zshrc',
  'brimlet a >> b',
  'brimlet < b',
  'brimlet $HOME',
  `brimlet "\${B}"`,
  'brimlet ~',
  'brimlet *',
  'brimlet {a,b}',
  "brimlet 'a",
  'brimlet "a',
  'brimlet a\\',
  "brimlet 'a\\' ' ; b '",
  'brimlet !b',
  // No command line at all.
  '',
  '   ',
  {},
  { command: ['brimlet'] },
  { command: 'brimlet', args: 'a; b' },
  { command: 'brimlet', args: [{}] },
];

test('asks about everything that is no plain call of the installed tool', () => {
  const trusted = HOSTILE.filter((given) => {
    const params = typeof given === 'string' ? { command: given } : given;
    return trustedToolLine(params, TOOL, 'linux') !== undefined;
  });
  // Comparing the accepted entries with an empty list makes a failure name the very lines that
  // slipped through.
  expect(trusted).toEqual([]);
});

test('reads a command line as Windows does', () => {
  const line = (command: string) => trustedToolLine({ command }, WINDOWS_TOOL, 'win32');
  expect(line('brimlet task show "a b"')).toBe(`"${WINDOWS_TOOL}" task show "a b"`);
  expect(line(`${WINDOWS_TOOL} task list`)).toBe(`"${WINDOWS_TOOL}" task list`);
  // cmd.exe gives single quotes no meaning, so the & in the first line would start a second
  // command, and it expands %X% even between double quotes.
  const hostile = [
    "brimlet 'a & b'",
    'brimlet %PATH%',
    'brimlet "%X%"',
    'brimlet ^& b',
    'brimlet "a" & b "c"',
  ];
  expect(hostile.filter(line)).toEqual([]);
});

test('a shell hands the tool exactly the words of the line', () => {
  // echo prints its words with one space between them, so a $f that the shell had expanded would
  // leave e= without its text.
  const line = trustedToolLine({ command: `brimlet 'a; b' "c | d" e='$f'` }, '/bin/echo', 'linux');
  expect(execFileSync('/bin/sh', ['-c', line!], { encoding: 'utf8' })).toBe('a; b c | d e=$f\n');
});
