import { expect, test } from 'vitest';
import { ALL_TOOLS, findToolByName } from './tool-catalogue';

test('every tool can be called by a name of its own, and an operation by the first tool that leads to it', () => {
  const names = ALL_TOOLS.map(({ name }) => name);
  expect(names.filter((name, i) => names.indexOf(name) !== i)).toEqual([]);
  const found = (name: string) => findToolByName(name)?.name;
  expect(['readClipboardText', 'readText', 'updateContext', 'click', 'ReadFile', ''].map(found)).toEqual([
    'readClipboardText',
    'readClipboardText',
    'updateVoiceContext',
    'browserClickRef',
    undefined,
    undefined,
  ]);
  // The browser's operation of the same name must not hide the screen's.
  expect(findToolByName('takeScreenshot')?.capability).toBe('screen-capture');
});
