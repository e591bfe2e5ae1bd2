import { json } from 'node:stream/consumers';
import { answerToCopilot, MAY_RUN, whyNotLooking } from '@/common/agents/looking.pure';
import { runBrimlet } from './run';

// The app's own program runs this script as a plain interpreter because of this variable; nothing that is
// started from here may inherit it.
delete process.env.ELECTRON_RUN_AS_NODE;

// Whoever reads the output may have seen enough, as `head` does.
process.stdout.on('error', () => process.exit());

/**
 * Agent tools ask this, not agents: it stands in no help. Copilot asks on standard input, a shell with the arguments that it
 * was given.
 */
async function judge(_flag = '', line?: string) {
  if (line !== undefined) {
    const complaint = whyNotLooking(line);
    return { out: undefined, complaint, exitCode: complaint ? 1 : 0 };
  }
  const answer = answerToCopilot(await json(process.stdin));
  return { out: answer && JSON.stringify(answer), complaint: undefined, exitCode: 0 };
}

const args = process.argv.slice(2);
void (args[0] === MAY_RUN ? judge(...args.slice(1)) : runBrimlet(args, process.env)).then(
  ({ out, complaint, exitCode }) => {
    // Set, not exited with: a long answer must get out first.
    process.exitCode = exitCode;
    if (out) process.stdout.write(`${out}\n`);
    if (complaint) process.stderr.write(`${complaint}\n`);
  },
);
