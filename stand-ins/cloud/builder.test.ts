/*
 * Runs `build` on small folders and checks whether the app is served as a program, as files, or
 * not at all. Every case has a package.json, so each one goes through a real `npm install` first.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { build } from './builder';

const START = '{"scripts": {"start": "node server.js"}}';
/**
 * `dev` is not among the scripts that `build` starts, so only pages in the folder can make these
 * apps visible.
 */
const DEV = '{"scripts": {"dev": "node server.js"}}';
const PREVIEW = '{"scripts": {"dev": "vite", "preview": "vite preview"}}';
const NOTHING = 'There is nothing to show';

// A built folder is searched in depth, so `out/en/index.html` counts; without one, only the top
// level is. `dist/server.js` fails because `dist` is chosen but holds no page.
test.each([
  [{ 'package.json': START }, { kind: 'program', args: ['run', 'start'] }],
  [
    { 'package.json': '{"scripts": {"start": "vite"}}' },
    { kind: 'program', args: ['run', 'start', '--', '--port', '$PORT'] },
  ],
  [{ 'package.json': PREVIEW }, { kind: 'program', args: ['run', 'preview', '--', '--port', '$PORT'] }],
  [
    { 'package.json': DEV, 'index.html': '' },
    { kind: 'files', isCode: true },
  ],
  [
    { 'package.json': DEV, 'out/en/index.html': '' },
    { kind: 'files', isCode: false },
  ],
  [
    { 'package.json': DEV, 'menu.pdf': '' },
    { kind: 'files', isCode: true },
  ],
  // Started only here, or compiled and never started: its address would show nothing.
  [{ 'package.json': DEV, 'server.js': '' }, NOTHING],
  [{ 'package.json': DEV, 'dist/server.js': '' }, NOTHING],
])('an app goes online with what can be seen of it: %j', async (files, expected) => {
  const folder = mkdtempSync(join(tmpdir(), 'cloud-build-'));
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), text);
  }
  const site = build({ folder, variables: {}, signal: new AbortController().signal, log: () => {} });
  // A string stands for a refusal and needs to be only part of its message.
  if (typeof expected === 'string') await expect(site).rejects.toThrow(expected);
  else expect(await site).toMatchObject(expected);
  rmSync(folder, { recursive: true });
});
