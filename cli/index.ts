import { run } from './run';

// The app's own program runs this script as a plain interpreter because of this variable; nothing that is
// started from here may inherit it.
delete process.env.ELECTRON_RUN_AS_NODE;

// Whoever reads the output may have seen enough, as `head` does.
process.stdout.on('error', () => process.exit());

run(process.argv.slice(2), process.env).then(({ out, complaint, exitCode }) => {
  // Set, not exited with: a long answer must get out first.
  process.exitCode = exitCode;
  if (out) process.stdout.write(`${out}\n`);
  if (complaint) process.stderr.write(`${complaint}\n`);
});
