/*
 * Pins the exact wording of the question the owner is asked before an agent's call runs. Each case
 * goes through getHumanDescription and the real operation records, so a changed template in those
 * records fails here too.
 */
import { expect, test } from 'vitest';
import { getHumanDescription } from './request-description.pure';

test('on Windows a question has the line as its shell gets it', () => {
  const params = { command: 'del', args: ['my file', 'C:\\a b\\', 'a "b"'] };
  const call = { capability: 'shell', method: 'runCommand', params };
  // Passing undefined keeps the default limit of 500. Only arguments with white space are quoted:
  // inner quotes are doubled, and so is a backslash right before the closing quote.
  expect(getHumanDescription(call, undefined, true)).toBe(
    'Run shell command: del "my file" "C:\\a b\\\\" "a ""b"""',
  );
});

// The long command has 1506 characters against a limit of 2 * 500 for command lines: the last 333
// stay, the first 667 too, and 506 are hidden, so the appended "rm b" remains visible. Scripts are
// cut at 500 and lose their end instead. Of several blank lines in a row only the first survives.
test.each<[string, Record<string, unknown>, string]>([
  ['shell.runCommand', { command: 'cat', args: ['a b', 3] }, "Run shell command: cat 'a b' 3"],
  ['shell.runCommand', {}, 'Run shell command: unknown command'],
  ['shell.runCommand', { command: 'ls\n\n \n\t\n\nsh evil\n' }, 'Run shell command: ls\n\nsh evil'],
  [
    'shell.runCommand',
    { command: `${'x'.repeat(1500)}; rm b` },
    `Run shell command: ${'x'.repeat(667)}\n... (506 chars are not shown here) ...\n${'x'.repeat(327)}; rm b`,
  ],
  ['shell.runPython', { code: ' \n' }, 'Run Python code:\n\n(empty)'],
  [
    'browser.evalJs',
    { code: 'x'.repeat(501) },
    `Run JavaScript on the page:\n\n${'x'.repeat(500)}\n... (truncated, 501 chars total)`,
  ],
  [
    'browser.download',
    { url: 'https://x.test/a', filename: 'b.zip' },
    'Download from URL: https://x.test/a (as "b.zip")',
  ],
  ['browser.getPageContent', {}, 'Read the page: the one that is open'],
  ['browser.listTabs', {}, 'browser.listTabs'],
  ['filesystem.moveFile', { source: '/a' }, 'Move file: /a -> ?'],
  // Neither the parameters of the text nor a value can be taken for the other.
  ['filesystem.readFile', { path: '{url}$&', url: 'x' }, 'Read file: {url}$&'],
  // A text that is written backwards or hides a part of itself shows how it does.
  ['filesystem.deleteFile', { path: '/a\u202etxt.b\u200b' }, 'Delete file: /a\\u202etxt.b\\u200b'],
  ['browser.uploadFile', { filePaths: ['/a', '/b'] }, 'Give the page a file: ["/a","/b"]'],
  ['clipboard.writeText', { text: 'secret' }, 'Write to clipboard (6 chars)'],
  ['input-control.mouseClick', { x: 0, y: 7 }, 'Click mouse at (0, 7) with left button'],
  ['input-control.keyboardPress', { keys: ['ctrl', 'c'] }, 'Press keys: ctrl+c'],
  ['input-control.keyboardPress', { keys: 'a' }, 'Press keys: unknown'],
])('%s %j', (key, params, text) => {
  const [capability = '', method = ''] = key.split('.');
  // With the other arguments left out, the limit is 500 and quoting is POSIX, hence the single
  // quotes around 'a b'.
  expect(getHumanDescription({ capability, method, params })).toBe(text);
});
