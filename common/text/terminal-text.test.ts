/*
 * Runs escape sequences through each of the strippers and through the reader that keeps an
 * unfinished sequence for its next piece.
 */
import { expect, it } from 'vitest';
import { stripAnsi, stripControlSequences, stripStepAnsi, terminalReader } from './terminal-text.pure';

it('removes what terminals act on and leaves the text', () => {
  const link = '\x1b]8;;https://a.example\x07link\x1b]8;;\x1b\\';
  // ESC 7 fits neither pattern and the last title has no end, so both stay.
  expect(stripAnsi(`\x1b[1m\x1b[38;5;9mred\x1b[0m ${link}\x1b[?25l\x1b7 \x1b]open`)).toBe(
    'red link\x1b7 \x1b]open',
  );
  expect(stripControlSequences(`\x1b[2K${link}`)).toBe(link);
  expect(stripStepAnsi('\x1b[32mok\x1b[0m [1m[31mlost[0m [info] list[i]')).toBe('ok lost [info] list[i]');
  const times = 'built in [12ms], changed [5m ago]';
  expect(stripStepAnsi(`${times} [32mDone[0m`)).toBe(`${times} Done`);
});

it('reads what a terminal shows, wherever its output is cut', () => {
  const shown =
    '\x1b[?25l\x1b[2J\x1b[m\x1b[H\x1b]0;C:\\WINDOWS\\system32\\cmd.exe\x07\x1b[?25h\x1b[32m✓\x1b[m\x1b[1CReady\r\n\x1b[3;1HFailed: a[0]';
  const read = terminalReader();
  // One character at a time cuts every sequence apart. The numbered jump becomes a line break, the
  // step right a blank; a bare ESC [H just vanishes.
  expect([...shown].map(read).join('')).toBe('✓ Ready\r\n\nFailed: a[0]');
  expect(terminalReader()(shown)).toBe('✓ Ready\r\n\nFailed: a[0]');
});
