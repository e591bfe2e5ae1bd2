import { type CliRunOptions, cliOutput } from './cli-runner';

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
  return (await cliOutput('powershell', { ...options, args })).trim();
};
