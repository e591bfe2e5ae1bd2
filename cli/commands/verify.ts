import { command, type Group } from '@/cli/command';
import { lines } from '@/cli/print';
import type { VerifyResult } from '@/common/apps/verify-result';

export const verify: Group = {
  name: 'verify',
  about: "run the checks of the folder you are in: the project's typecheck, lint, build and tests",
  guide: `The checks come from the folder's own scripts, or from a list under "brimlet": {"verify": […]} in its package.json. It
exits with 1 when one of them fails, and when a project has none: then nothing proves that it works. In a project's folder it
checks every app below.`,
  commands: [
    command<VerifyResult>({
      usage: 'verify',
      about: 'Run the checks of this folder and say what failed',
      options: { '--only <check>...': 'this check alone, by its name, such as build' },
      run: (input, { post, place }) => {
        const only = input.all('only');
        return post('/verify', { cwd: place.cwd, only: only.length > 0 ? only : undefined });
      },
      print: ({ checks, note }) =>
        lines(
          ...checks.map(({ name, command, ok, output }) =>
            ok ? `passed  ${name}` : lines(`FAILED  ${name} (${command})`, output),
          ),
          note,
        ),
      exitCode: ({ ok, unverifiable }) => (ok && !unverifiable ? 0 : 1),
    }),
  ],
};
