import { type CliRunOptions, runCli } from './cli-runner';

/**
 * For `SetThreadDpiAwarenessContext`. Without it Windows counts as if all displays were scaled alike, and the pointer
 * doesn't.
 */
export const REAL_PIXELS = -3;

/**
 * Runs a script of Windows' own PowerShell and answers what it prints. What comes from outside reaches it through
 * `env`, never as a part of its text.
 */
export const powershell = async (script: string, options: Omit<CliRunOptions, 'args'>): Promise<string> => {
  const args = ['-NoProfile', '-Command', `[Console]::OutputEncoding = [Text.Encoding]::UTF8\n${script}`];
  const { stdout, stderr, exitCode } = await runCli('powershell', { ...options, args });
  if (exitCode !== 0) throw new Error(complaintOf(stderr) || `PowerShell ended with code ${exitCode}.`);
  return stdout.trim();
};

/** What went wrong, without the place in the script, which follows as a line and others that begin with a plus. */
export const complaintOf = (stderr: string): string =>
  stderr
    .replace(/\r?\n[^\n]*\n\+ [\s\S]*$/, '')
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
    .join(' ');
