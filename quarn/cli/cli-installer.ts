import {
  chmodSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import type { AgentShim, CliInstallResult } from '@/common/agents/detection';
import { messageOf } from '@/common/text/error-message.pure';
import { putInPlaceSync } from '@/system/whole-file';
import { brimletBinDir, brimletBinPath, withBrimletPath, withBrimletPathAsync } from './brimlet-path';
import { type CliBundle, resolveBundle } from './cli-bundle';
import { ensureNpmCli, npmCliSource } from './npm-cli';
import { pathEntries, pathKey, pathSeparator, pathText } from './path-variable.pure';
import { PLAIN_OUTPUT_ENV } from './plain-output.pure';
import { runAgentTool } from './run-agent-tool';
import { launchersFor, scriptFileName, scriptRuntime } from './script-runtime.pure';
import { ensurePathInShellRc } from './shell-rc';

const onWindows = process.platform === 'win32';

/**
 * Puts the `brimlet` command on this computer and within reach of the agents. Runs at every start of the
 * app; what is up to date already isn't touched.
 */
export async function installCli(): Promise<CliInstallResult> {
  const binPath = brimletBinPath();
  let bundle = resolveBundle();
  let updateError: string | undefined;
  if (!bundle && npmCliSource()) {
    updateError = (await ensureNpmCli({ env: await withBrimletPathAsync() })).error;
    bundle = resolveBundle();
  }
  if (!bundle) {
    const reason = updateError ? ` ${updateError}` : ' Installing Brimlet again should bring it back.';
    return { installed: false, binPath, note: `Bundled CLI not found.${reason}` };
  }

  let launchers: Launchers;
  try {
    mkdirSync(brimletBinDir(), { recursive: true });
    launchers = placeTool(bundle);
  } catch (error) {
    return { installed: false, binPath, error: messageOf(error) };
  }
  putOnProcessPath();
  if (!onWindows) ensurePathInShellRc();
  const agentShims = installAgentShims(launchers);
  const check = await spawnVersion(binPath);
  return {
    installed: check.error === undefined,
    binPath,
    ...check,
    inAppPathReady: isOnProcessPath(),
    agentShims,
  };
}

/** Their texts by the names of their files. */
type Launchers = ReturnType<typeof launchersFor>;

/** Lays the script and its launchers into the bin folder. */
function placeTool({ cliScript, source }: CliBundle): Launchers {
  const script = join(brimletBinDir(), scriptFileName('brimlet'));
  if (cliInstallMode(source) === 'symlink') placeLink(script, cliScript);
  else placeFile(script, readFileSync(cliScript));
  // Says what the script is, whatever a package.json in the home folder says.
  placeFile(join(brimletBinDir(), 'package.json'), '{"type":"commonjs"}\n');
  const launchers = launchersFor('brimlet', scriptRuntime(), script);
  for (const [name, text] of Object.entries(launchers)) placeFile(join(brimletBinDir(), name), text, 0o755);
  return launchers;
}

/**
 * A developer's next build of the tool reaches the next agent by itself. Everybody else gets a copy, which stays when
 * the app moves.
 */
function cliInstallMode(source: CliBundle['source']): 'symlink' | 'copy' {
  return source === 'dev' && !onWindows ? 'symlink' : 'copy';
}

/**
 * Folders that the agents' own shells search. Those read no start-up file and may build their PATH
 * themselves, but they keep the places where the agents' installers put things.
 */
function agentVisibleBinDirs(
  platform: NodeJS.Platform = process.platform,
  home: string = homedir(),
  env: NodeJS.Dict<string> = process.env,
): string[] {
  if (platform !== 'win32') return [join(home, '.local/bin')];
  return env.LOCALAPPDATA ? [join(env.LOCALAPPDATA, 'Microsoft', 'WindowsApps')] : [];
}

/** Copies, never links: some agents check the file behind a link against their rules. */
function installAgentShims(launchers: Launchers): AgentShim[] {
  const places = agentVisibleBinDirs().flatMap((folder) =>
    Object.entries(launchers).map(([name, text]) => ({ file: join(folder, name), text })),
  );
  return places.map(({ file, text }) => {
    try {
      placeFile(file, text, 0o755);
      return { file, ok: true };
    } catch (error) {
      return { file, ok: false, error: messageOf(error) };
    }
  });
}

/** The version the installed command says, or what keeps it from starting. */
async function spawnVersion(launcher: string): Promise<{ version?: string; error?: string }> {
  const { ok, stdout, stderr, timedOut, error } = await runAgentTool(launcher, ['--version'], {
    env: { ...withBrimletPath(), ...PLAIN_OUTPUT_ENV },
    timeoutMs: 8_000,
  });
  const said = stdout.trim() || stderr.trim();
  if (/^(brimlet )?v?\d+\.\d+\.\d+\S*$/i.test(said)) return { version: said };
  if (ok || timedOut) return {}; // Installed, only silent or slow.
  return { error: `The brimlet command doesn't start: ${said || error?.message || 'it gave no reason.'}` };
}

export function isOnProcessPath(): boolean {
  return pathEntries(pathText(process.env)).includes(brimletBinDir());
}

function putOnProcessPath(): void {
  if (isOnProcessPath()) return;
  const entries = [brimletBinDir(), ...pathEntries(pathText(process.env))];
  process.env[pathKey(process.env)] = entries.join(pathSeparator());
}

/**
 * An agent may start the command at any moment: it gets the old file or the new one, never half of one.
 * A link at that place is replaced, not followed.
 */
function placeFile(path: string, content: string | Buffer, mode = 0o644): void {
  const current = lstatSync(path, { throwIfNoEntry: false });
  const hasMode = onWindows || (current && (current.mode & 0o777) === mode);
  if (current?.isFile() && hasMode && readFileSync(path).equals(Buffer.from(content))) return;
  mkdirSync(dirname(path), { recursive: true });
  replace(path, (next) => {
    writeFileSync(next, content);
    chmodSync(next, mode);
  });
}

function placeLink(path: string, target: string): void {
  const current = lstatSync(path, { throwIfNoEntry: false });
  if (current?.isSymbolicLink() && readlinkSync(path) === target) return;
  replace(path, (next) => symlinkSync(target, next));
}

function replace(path: string, make: (next: string) => void): void {
  const next = `${path}.next`;
  rmSync(next, { force: true });
  make(next);
  putInPlaceSync(next, path);
}
