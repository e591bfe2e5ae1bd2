/*
 * Runs failureInWords over raw failure texts and matches the sentence that a person would get. The
 * rows cover wordless answers of the cloud, an unreachable service, errors of the system with and
 * without prefixes before them, and a text that passes through unchanged.
 */
import { expect, test } from 'vitest';
import { failureInWords } from './error-message.pure';

// Several rows differ only in the call that failed, which decides the answer: ENOSPC on write is a
// full disk, but on watch falls through to the general refusal; ENOENT on mkdir is a folder that
// can't be made, on scandir one that is gone. In '/Ada's/a' the apostrophe must not end the path,
// which stops only at a quote before the end or before the arrow.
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
    /^This computer’s disk is full\. Make room/,
  ],
  [
    "Configuration save failed: EROFS: read-only file system, access '/home/ada/.config/brimlet.json'",
    /^Nothing can be written to \/home\/ada\/\.config\/brimlet\.json: its disk is read-only/,
  ],
  ["ENOSPC: System limit for number of file watchers reached, watch '/home/ada'", /refused it: System limit/],
  ["EACCES: permission denied, scandir '/root'", /^Brimlet isn’t allowed to use \/root\./],
  [
    "EBUSY: resource busy or locked, unlink 'C:\\Users\\ada\\Prices.xlsx'",
    /Prices\.xlsx is open in another program/,
  ],
  [
    "EPERM: operation not permitted, rename 'D:\\shop' -> 'D:\\cakes'",
    /^D:\\shop is open in another program/,
  ],
  [
    "ENOENT: no such file or directory, mkdir '/media/usb/cakes'",
    /cakes can’t be made\. Check that its disk/,
  ],
  ["ENOENT: no such file or directory, scandir '/home/ada/cakes'", /^There is no \/home\/ada\/cakes on this/],
  ["ENOENT: no such file or directory, rename '/Ada's/a' -> '/b'", /^There is no \/Ada's\/a on this/],
  ['There are no credits left.', /^There are no credits left\.$/],
])('%s is told in words', (reason, words) => {
  expect(failureInWords(reason)).toMatch(words);
});
