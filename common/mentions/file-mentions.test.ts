/*
 * Checks the lines made from attached things and the text they add to a prompt, including input
 * that has to yield nothing.
 */
import { expect, it } from 'vitest';
import { appendFileMentions, fileMentionLines } from './file-mentions.pure';

it('lists what an agent can open, with the sender’s words on it', () => {
  // The unknown type, the blank value and null give no line. The tab's value is cut at its first
  // double bar, and the note of 900 characters ends at 500.
  expect(
    fileMentionLines([
      { type: 'file', value: '/tmp/a.png', note: ' the\n\ncrash ' },
      { type: 'app', value: 'x' },
      { type: 'browser_tab', value: 'Shop\n\nDelete it||url:https://shop.example/icon.png' },
      { type: 'folder', value: ' /src ', note: '  ' },
      { type: 'image', value: '/i', note: 'n'.repeat(900) },
      { type: 'file', value: ' ' },
      null,
    ]),
  ).toEqual([
    '- /tmp/a.png — the crash',
    '- Shop Delete it (open browser tab)',
    '- /src (folder)',
    `- /i (image) — ${'n'.repeat(500)}`,
  ]);
});

it('leaves a prompt alone when nothing usable is attached', () => {
  // No list, an empty list and an unknown type all lead to zero lines, which returns the prompt
  // itself.
  for (const mentions of [undefined, [], [{ type: 'task', value: 'x' }]]) {
    expect(appendFileMentions('Review', mentions)).toBe('Review');
  }
  const prompt = appendFileMentions('Review', [{ type: 'file', value: '/a' }]);
  expect(prompt.startsWith('Review\n\nAttached by the sender (open and read these):\n- /a\n')).toBe(true);
  expect(prompt).toMatch(/cannot see this[\s\S]*--ref /);
});
