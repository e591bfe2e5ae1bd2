import { expect, test } from 'vitest';
import { failureInWords } from './error-message.pure';

test.each([
  ['Upstream 502', /^Brimlet’s cloud can’t answer/],
  ['Could not list documents (upstream 503).', /^Brimlet’s cloud can’t answer/],
  ['Internal daemon error: <!doctype html><h1>Bad Gateway</h1>', /^Brimlet’s cloud can’t answer/],
  ["Couldn't reach the service.", /^Brimlet’s cloud can’t be reached/],
  [
    "ENOTDIR: not a directory, mkdir '/home/ada/Brimlet'",
    /refused it: not a directory, \/home\/ada\/Brimlet\.$/,
  ],
  [
    "Error invoking remote method 'workspace:init': Error: ENOSPC: no space left on device, write",
    /refused it: no space left on device\.$/,
  ],
  ["ENOENT: no such file or directory, scandir '/home/ada/cakes'", /^There is no \/home\/ada\/cakes on this/],
  ["ENOENT: no such file or directory, rename '/Ada's/a' -> '/b'", /^There is no \/Ada's\/a on this/],
  ['There are no credits left.', /^There are no credits left\.$/],
])('%s is told in words', (reason, words) => {
  expect(failureInWords(reason)).toMatch(words);
});
