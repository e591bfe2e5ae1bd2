import type { EvalRun } from '@/common/apps/agent-shape';
import { stripAnsi } from '@/common/text/terminal-text.pure';
import { ensureLoginShellPath } from '@/quarn/cli/agent-path';
import { startAgentTool } from '@/quarn/cli/run-agent-tool';
import { meaningfulError } from '@/quarn/daemon/agents/agent-health.pure';
import { ensureDependencies, lackedNetwork } from '@/quarn/daemon/apps/dev-installs';
import { appRuntimeEnv, needsPackages, packageManager, scriptsIn } from '@/quarn/daemon/apps/project-runtime';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { createJobStore } from '@/system/child-job';
import { notDownloaded, startNpx } from '@/system/npx';

/** An agent app's own evals, run on this computer. What a run prints is shown as it stands. */

const MAX_OUTPUT = 4_000;

const { startJob, cancelJob, getJob, isAlive, forgetJob } = createJobStore<{ appId: string }>();
/** The last run of each app. One at a time: two would print into each other. */
const lastRuns = new Map<string, string>();

/** The project's own script, as its server is started; a project from before there was one asks the framework. */
function evalCommand(folder: string): { command: string; args: string[] } {
  return scriptsIn(folder).eval
    ? { command: packageManager(folder), args: ['run', 'eval'] }
    : { command: 'npx', args: ['eve', 'eval'] };
}

export async function startEvalRun(
  appId: string,
  folder: string,
): Promise<{ ok: true; run: EvalRun } | { ok: false; error: string }> {
  // An app opened from the desktop only finds the package manager on the PATH of the user's shell.
  await ensureLoginShellPath();
  const installed = needsPackages(folder) ? await ensureDependencies(folder) : undefined;
  if (installed?.ran && !installed.ok) {
    const why = meaningfulError(stripAnsi(installed.log ?? ''));
    const error = lackedNetwork(installed)
      ? notDownloaded('The packages of this app')
      : `The packages of this app couldn’t be installed: ${why}`;
    return { ok: false, error };
  }
  const last = lastRuns.get(appId);
  if (last && isAlive(last)) return { ok: false, error: 'Evals are already running for this app.' };
  const { command, args } = evalCommand(folder);
  const options = { cwd: folder, env: appRuntimeEnv(folder) };
  const job = startJob(
    { appId },
    {
      start: () => (command === 'npx' ? startNpx(args, options) : startAgentTool(command, args, options)),
      maxChars: MAX_OUTPUT,
    },
  );
  if (job.status === 'failed') return { ok: false, error: job.error || "Couldn't start eve eval." };
  if (last) forgetJob(last);
  lastRuns.set(appId, job.id);
  return { ok: true, run: evalRunStatus(appId)! };
}

export function evalRunStatus(appId: string): EvalRun | undefined {
  const job = getJob(lastRuns.get(appId) ?? '');
  return (
    job && {
      appId,
      running: isAlive(job.id),
      output: redact(job.output),
      exitCode: job.exitCode,
      startedAt: Date.parse(job.startedAt),
    }
  );
}

/** Ends the run with all it has started. False when none was going on. */
export const stopEvalRun = (appId: string): boolean => cancelJob(lastRuns.get(appId) ?? '');
