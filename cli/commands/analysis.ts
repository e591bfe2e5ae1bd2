/*
 * Runs a Python script for an app through the daemon, or tells which Python would run it. The
 * script is read on this side and sent as text, so the daemon gets the code and not the path.
 * Timeout, file and app are looked at in that order, and a mistake in one ends the command before
 * anything runs.
 */
import { readFileSync } from 'node:fs';
import { command, type Group, misuse } from '@/cli/command';
import { lines } from '@/cli/print';
import { ANALYSIS_MAX_TIMEOUT_MS } from '@/common/apps/analysis';
import { to } from '@/common/daemon/routes';
import { messageOf } from '@/common/text/error-message.pure';
import { meantApp } from './deploy';

const APP = { '--app <id>': "another app than this folder's" };

/**
 * A file that is missing or can't be opened is the caller's mistake, so the system's message is
 * passed on as a misuse.
 */
function readCode(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    throw misuse(`The script can't be read: ${messageOf(error)}`);
  }
}

export const analysis: Group = {
  name: 'analysis',
  about: "Python over the owner's data, as the app's analyses run it",
  guide: `An analysis runs with the app's own Python and settings, and can write only in the app's folder. Try a script here before
the owner runs it.`,
  commands: [
    command({
      usage: 'analysis run <file>',
      about: 'Run a Python file in the folder of the app',
      options: {
        '--timeout <seconds>': `how long it may take, 300 unless named, ${ANALYSIS_MAX_TIMEOUT_MS / 1000} at most`,
        ...APP,
      },
      async run(input, desk) {
        const timeout = input.text('timeout');
        // Written as "not above 0" so that words are caught too: Number('abc') is NaN, and each
        // comparison with NaN is false, so `<= 0` would let it through.
        if (timeout && !(Number(timeout) > 0)) throw misuse('--timeout takes a number of seconds.');
        const code = readCode(input.need('file'));
        // Seconds become milliseconds: 2.5 gives 2500. Without the option it stays undefined, and
        // the receiver settles the time.
        const timeoutMs = timeout ? Number(timeout) * 1000 : undefined;
        const appId = await meantApp(input, desk);
        return desk.post(to('/apps/:appId/analysis/run', { appId }), { code, timeoutMs });
      },
      // What the script printed comes first, and why it ended comes last. An error text takes the
      // place of the sentence about time.
      print: ({ stdout, stderr, error, timedOut, truncated }) =>
        lines(
          stdout.trimEnd(),
          stderr.trimEnd(),
          truncated && 'It printed more than is shown here.',
          error ?? (timedOut && 'It took too long and was stopped.'),
        ),
      exitCode: ({ ok }) => (ok ? 0 : 1),
    }),
    command({
      usage: 'analysis runtime',
      about: 'Whether analyses can run on this computer, and with what',
      options: APP,
      run: async (input, desk) =>
        desk.get(to('/apps/:appId/analysis/runtime', { appId: await meantApp(input, desk) })),
      print: ({ version, python, notes }) => lines(version && `${version} (${python})`, ...notes),
    }),
  ],
};
