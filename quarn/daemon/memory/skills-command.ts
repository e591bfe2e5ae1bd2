import { stat } from 'node:fs/promises';
import type { SkillCommandResult } from '@/common/channels/workspace';
import { stripAnsi } from '@/common/text/terminal-text.pure';
import { isUnreadCommand } from '@/common/workspace/skill-source.pure';
import { withBrimletPathAsync } from '@/quarn/cli/brimlet-path';
import { runNpx, wasOffline } from '@/system/npx';
import type { RunResult } from '@/system/run-process';
import { isSkillName } from './skill-index';

/** The `skills` command, which fetches skills from repositories and removes them again. Nothing here ever throws. */

export interface SkillInstall {
  /** Such as `owner/name`. */
  repo: string;
  /** All of the repository's when absent. */
  skill?: string;
  cwd: string;
  /** For every project on this computer. */
  global?: boolean;
  /** The tool in whose folder skills land, by the command's own names. */
  agent?: string;
}

export interface SkillCommandOutcome extends SkillCommandResult {
  /** Somebody ended it, such as the app as it quits. */
  interrupted?: true;
  /** There is no way to the internet, so nothing else can be fetched either. */
  unreachable?: true;
}

const INSTALL_TIMEOUT_MS = 60_000;
const REMOVE_TIMEOUT_MS = 30_000;
const LOOK_TIMEOUT_MS = 5_000;
/** How long npm waits before it tries again; left alone, it is still waiting when we have given up. */
const RETRY_MS = { npm_config_fetch_retry_mintimeout: '1000', npm_config_fetch_retry_maxtimeout: '3000' };

/** Why these can't be installed, which the command would only find out after a while, or not at all. */
export function whyMisnamed(repo: string, skill?: string): string | undefined {
  if (isUnreadCommand(repo)) {
    return 'Could not parse repository from command. Expected format: npx skills add <owner/repo> [--skill <name>]';
  }
  // The command would take it for an option of its own.
  const option = [repo, skill].find((name) => name?.startsWith('-'));
  return option && `"${option}" is not the name of a repository or skill.`;
}

export async function installSkillHere({
  repo,
  skill,
  cwd,
  global = false,
  agent = 'claude-code',
}: SkillInstall): Promise<SkillCommandOutcome> {
  const misnamed = whyMisnamed(repo, skill);
  if (misnamed) return refuse(misnamed);
  if (!(await stat(cwd).catch(() => undefined))?.isDirectory()) {
    return refuse(`There is no folder ${cwd} to install it in.`);
  }
  const args = ['add', repo, ...(skill ? ['--skill', skill] : []), '--agent', agent, '-y'];
  const run = await usersNpx(['skills', ...args, ...(global ? ['-g'] : [])], INSTALL_TIMEOUT_MS, cwd);
  return resultOf(run, {
    late: 'The skill took longer than a minute to install and was given up. Try again later.',
    failed: 'Skill install failed.',
  });
}

export async function removeSkill(skill: string, cwd: string): Promise<SkillCommandOutcome> {
  if (!isSkillName(skill) || skill.startsWith('-')) return refuse(`"${skill}" is not the name of a skill.`);
  const run = await usersNpx(['skills', 'remove', skill, '-y'], REMOVE_TIMEOUT_MS, cwd);
  return resultOf(run, {
    late: 'The skill took longer than half a minute to remove and was given up. Try again later.',
    failed: 'The skill could not be removed.',
  });
}

/** Whether there is an `npx` to fetch skills with. */
export async function hasNpx(): Promise<boolean> {
  const { ok, timedOut } = await usersNpx(['--version'], LOOK_TIMEOUT_MS);
  return ok || timedOut;
}

const refuse = (error: string): SkillCommandResult => ({ success: false, output: '', error });

/** An app that was started from the desktop finds `npx` only on the path of the user's own shell. */
async function usersNpx(args: string[], timeoutMs: number, cwd?: string): Promise<RunResult> {
  const env = await withBrimletPathAsync({ ...process.env, ...RETRY_MS, DISABLE_TELEMETRY: '1' });
  return runNpx(args, { ...(cwd && { cwd }), env, timeoutMs, fetch: true });
}

function resultOf(run: RunResult, words: { late: string; failed: string }): SkillCommandOutcome {
  const output = stripAnsi(`${run.stdout}\n${run.stderr}`).trim();
  if (run.ok) return { success: true, output };
  const interrupted = !run.timedOut && (run.signal !== null || (run.code ?? 0) > 128);
  const unreachable = wasOffline(output);
  return {
    success: false,
    output,
    error: reasonOf(run, output, words),
    ...(interrupted && { interrupted }),
    ...(unreachable && { unreachable }),
  };
}

function reasonOf({ timedOut, error }: RunResult, output: string, words: { late: string; failed: string }) {
  if (timedOut) return words.late;
  if (error?.code === 'ENOENT') return 'npx could not be started. Install Node.js, then try again.';
  if (wasOffline(output)) return 'The internet can’t be reached from here. Connect, then try again.';
  // The command marks what went wrong; npm tells codes first, when it couldn't fetch the command.
  const reason = /^(?:■|npm (?:error|ERR!)(?! code| errno| syscall))\s+(.+)$/m.exec(output)?.[1];
  return error?.message ?? reason ?? words.failed;
}
