import type { CliEnsureResult } from '@/common/channels/quarn';
import { messageOf } from '@/common/text/error-message.pure';
import { tellOfAgentTools } from '@/quarn/cli/agent-detector';
import { withBrimletPathAsync } from '@/quarn/cli/brimlet-path';
import { resolveBundle } from '@/quarn/cli/cli-bundle';
import { installCli } from '@/quarn/cli/cli-installer';
import { agentInstallStatus } from '@/quarn/cli/connect-agent';
import {
  ensureNpmCli,
  installedNpmCliVersion,
  npmCliCheckDue,
  readNpmCliStamp,
  writeNpmCliStamp,
} from '@/quarn/cli/npm-cli';
import { refreshTeachingLayer } from '@/quarn/cli/teaching-layer';

/**
 * Brings the `brimlet` tool on this computer up to date, and installs it unless only a refresh is wanted:
 * nothing is written to the computer of somebody who never signed in. It never rejects.
 */
export async function ensureCliInstalled({
  refreshOnly = false,
  force = false,
} = {}): Promise<CliEnsureResult> {
  try {
    // Only before anything is written can a first installation be told from a refresh.
    const firstInstall = !agentInstallStatus().cliInstalled;
    if (refreshOnly && firstInstall) return { installed: false, firstInstall };
    await refreshNpmCli({ force });

    const { installed, error, note, version, binPath, agentShims = [] } = await installCli();
    if (!installed) {
      const reason = error ?? note;
      console.warn('[Brimlet Code] CLI install/refresh skipped:', reason);
      return { installed, firstInstall, ...(reason && { error: reason }) };
    }
    if (firstInstall) tellOfAgentTools();
    const refreshed = refreshTeachingLayer().filter(({ copied }) => copied).length;
    if (refreshed > 0) console.log(`[Brimlet Code] Refreshed ${refreshed} teaching file(s)`);
    const done = firstInstall ? 'installed' : 'refreshed';
    console.log(`[Brimlet Code] CLI ${done} to ${version ?? 'bundled build'} at ${binPath}`);
    for (const shim of agentShims) {
      // Said out loud: without it every `brimlet` line an agent was taught is an unknown command.
      if (shim.ok) console.log(`[Brimlet Code] CLI reachable by agents at ${shim.file}`);
      else console.warn(`[Brimlet Code] Agent shim FAILED at ${shim.file}: ${shim.error}`);
    }
    return { installed, firstInstall, ...(version && { version }), binPath };
  } catch (error) {
    const message = messageOf(error);
    console.warn('[Brimlet Code] CLI install/refresh failed:', message);
    return { installed: false, firstInstall: false, error: message };
  }
}

/**
 * Updates the tool's copy from a package registry, where this build uses one: the copy shipped with the app
 * changes only with the app, and a developer's checkout is the developer's.
 */
export async function refreshNpmCli({ force = false } = {}): Promise<void> {
  if (resolveBundle()?.source !== 'npm') return;
  const now = Date.now();
  if (!force && !npmCliCheckDue(readNpmCliStamp(), now)) return;
  const before = installedNpmCliVersion();
  const { version, error } = await ensureNpmCli({ env: await withBrimletPathAsync() });
  // Also after a failure: a registry that is down is asked once in six hours, not at every start.
  writeNpmCliStamp(now);
  if (error) {
    console.warn(
      `[Brimlet Code] Keeping brimlet CLI ${before ?? '(unknown)'} — update check failed: ${error}`,
    );
  } else if (version && version !== before) {
    console.log(`[Brimlet Code] brimlet CLI updated ${before ?? '(none)'} -> ${version}`);
  }
}
