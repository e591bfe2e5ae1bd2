/*
 * Has the daemon check a folder or one app, and prints the result in the same way for both. Passed
 * checks take one line, failed ones add their command and output. The exit code is drawn from the
 * answer, so a script can rely on it without reading the text.
 */
import { command, type Group } from '@/cli/command';
import { lines } from '@/cli/print';
import type { VerifyResult } from '@/common/apps/verify-result';
import { to } from '@/common/daemon/routes';
import { meantApp } from './deploy';

const print = ({ checks, note }: VerifyResult) =>
  lines(
    ...checks.map(({ name, command, ok, output }) =>
      ok ? `passed  ${name}` : lines(`FAILED  ${name} (${command})`, output),
    ),
    note,
  );

export const verify: Group = {
  name: 'verify',
  about: "run the checks of the folder you are in: the project's typecheck, lint, build and tests",
  guide: `The checks come from the folder's own scripts, or from a list under "brimlet": {"verify": […]} in its package.json. It
exits with 1 when one of them fails, and when a project has none: then nothing proves that it works. In a project's folder it
checks every app below.`,
  commands: [
    command({
      usage: 'verify',
      about: 'Run the checks of this folder and say what failed',
      options: { '--only <check>...': 'this check alone, by its name, such as build' },
      run: (input, { post, place }) => {
        // No --only is sent as undefined, not as an empty list, which would read as a choice of no
        // checks.
        const only = input.all('only');
        return post('/verify', { cwd: place.cwd, only: only.length > 0 ? only : undefined });
      },
      print,
      // An answer that is ok but unverifiable still gives 1.
      exitCode: ({ ok, unverifiable }) => (ok && !unverifiable ? 0 : 1),
    }),
    command({
      usage: 'verify app',
      about: 'Check an app against what its kind promises, in its code and where it is published',
      options: { '--app <id>': "another app than this folder's" },
      run: async (input, desk) =>
        desk.post(to('/apps/:appId/verify', { appId: await meantApp(input, desk) })),
      print,
      // Here `ran` has to be true as well, so an ok without a run gives 1.
      exitCode: ({ ok, ran }) => (ok && ran ? 0 : 1),
    }),
  ],
};
