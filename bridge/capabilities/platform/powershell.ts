import { type CliRunOptions, cliOutput } from './cli-runner';

/**
 * Runs a script of Windows' own PowerShell and answers what it prints. What comes from outside reaches it through
 * `env`, never as a part of its text.
 */
export const powershell = async (script: string, options: Omit<CliRunOptions, 'args'>): Promise<string> => {
  const args = ['-NoProfile', '-Command', `[Console]::OutputEncoding = [Text.Encoding]::UTF8\n${script}`];
  return (await cliOutput('powershell', { ...options, args })).trim();
};
