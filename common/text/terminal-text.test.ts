import { expect, it } from 'vitest';
import { stripAnsi, stripControlSequences, stripStepAnsi } from './terminal-text.pure';

it('removes what terminals act on and leaves the text', () => {
  const link = '\x1b]8;;https://a.example\x07link\x1b]8;;\x1b\\';
  expect(stripAnsi(`\x1b[1m\x1b[38;5;9mred\x1b[0m ${link}\x1b[?25l\x1b7 \x1b]open`)).toBe(
    'red link\x1b7 \x1b]open',
  );
  expect(stripControlSequences(`\x1b[2K${link}`)).toBe(link);
  expect(stripStepAnsi('\x1b[32mok\x1b[0m [1m[31mlost[0m [info] list[i]')).toBe('ok lost [info] list[i]');
  const times = 'built in [12ms], changed [5m ago]';
  expect(stripStepAnsi(`${times} [32mDone[0m`)).toBe(`${times} Done`);
});
