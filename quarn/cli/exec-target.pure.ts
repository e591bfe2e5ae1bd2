import { existsSync, readFileSync } from 'node:fs';
import { win32 } from 'node:path';
import { batchFileLine } from '@/common/text/shell-quoting.pure';
import { executableFromCmdShim, scriptFromCmdShim } from './cmd-shim.pure';
import { pathEntries, pathText } from './path-variable.pure';
import { type ScriptRuntime, scriptRuntime } from './script-runtime.pure';

/**
 * How an outside tool is started on this platform by its bare name, without a shell and with every
 * argument intact. Elsewhere that is the name itself. On Windows an npm-made tool is a batch file,
 * which the system can't start by itself, and a prompt must never be read as `cmd.exe` syntax: so the
 * program or script behind the batch file is started in its place.
 */
export interface ExecTarget {
  command: string;
  args: string[];
  /** Laid over the child's environment, last. */
  env: Record<string, string>;
  windowsVerbatimArguments: boolean;
  via: 'direct' | 'node-script' | 'cmd' | 'unresolved';
  /** The file that is started or was read. */
  resolved?: string;
  /** Why the tool can't be started with these arguments, as a sentence for the user. */
  problem?: string;
}

export interface ResolveTargetOptions {
  /** The environment the child will get; names are looked up where the child would look. */
  env?: NodeJS.Dict<string>;
  exists?: (path: string) => boolean;
}

export interface ExecTargetOptions extends ResolveTargetOptions {
  platform?: NodeJS.Platform;
  arch?: string;
  readText?: (path: string) => string;
  runtime?: ScriptRuntime;
}

const DEFAULT_PATHEXT = '.COM;.EXE;.BAT;.CMD';

export function execTargetFor(
  name: string,
  args: readonly string[],
  options: ExecTargetOptions = {},
): ExecTarget {
  const { env = process.env, exists = existsSync, platform = process.platform } = options;
  const direct = (command: string, resolved?: string): ExecTarget => ({
    command,
    args: [...args],
    env: {},
    windowsVerbatimArguments: false,
    via: 'direct',
    ...(resolved === undefined ? {} : { resolved }),
  });

  if (platform !== 'win32') return direct(name);
  const found = resolveOnPath(name, { env, exists });
  if (found === undefined) return { ...direct(name), via: 'unresolved' };
  if (!/\.(cmd|bat)$/i.test(found)) return direct(found, found);

  const shim = readShim(found, options.readText);
  const program = executableFromCmdShim(shim, win32.dirname(found));
  if (program !== undefined && exists(program)) return direct(program, program);

  const script = scriptFromCmdShim(shim, win32.dirname(found));
  if (script !== undefined && exists(script)) {
    const codex = nativeCodexBinary(script, options.arch ?? process.arch, exists);
    if (codex !== undefined) return direct(codex, codex);
    // With our own program the tool would hand its mode on, and every Electron app that an agent starts be a plain script.
    const node = resolveOnPath('node', { env, exists });
    const runtime = node?.toLowerCase().endsWith('.exe')
      ? { command: node, env: {} }
      : (options.runtime ?? scriptRuntime());
    return {
      command: runtime.command,
      args: [script, ...args],
      env: { ...runtime.env },
      windowsVerbatimArguments: false,
      via: 'node-script',
      resolved: found,
    };
  }

  if (args.some((arg) => /[\r\n]/.test(arg))) {
    // The command line would end at the break, and the tool would answer half a prompt.
    const problem = `${name} is installed as a batch file that can't take text of several lines. Install it again from its maker's page.`;
    return { ...direct(name), via: 'unresolved', problem };
  }
  return {
    command: env.ComSpec || 'cmd.exe',
    args: ['/d', '/s', '/c', batchFileLine(found, args)],
    env: {},
    windowsVerbatimArguments: true,
    via: 'cmd',
    resolved: found,
  };
}

/** The file Windows would run for a name. Looks at the disk only: a child process could flash a console. */
export function resolveOnPath(name: string, options: ResolveTargetOptions = {}): string | undefined {
  const { env = process.env, exists = existsSync } = options;
  const key = Object.keys(env).find((entry) => entry.toLowerCase() === 'pathext');
  const extensions = ((key && env[key]) || DEFAULT_PATHEXT)
    .split(';')
    .map((extension) => extension.trim())
    .filter((extension) => extension !== '')
    .map((extension) => (extension.startsWith('.') ? extension : `.${extension}`));

  const fileAt = (base: string) => {
    const hasExtension = win32.extname(base) !== '';
    const candidates = extensions.map((extension) => base + extension);
    return (hasExtension ? [base, ...candidates] : [...candidates, base]).find(exists);
  };
  if (/[\\/]/.test(name)) return fileAt(name);
  for (const folder of pathEntries(pathText(env), 'win32')) {
    const found = fileAt(win32.join(folder, name));
    if (found !== undefined) return found;
  }
  return undefined;
}

function readShim(path: string, readText = (file: string) => readFileSync(file, 'utf8')): string {
  try {
    return readText(path);
  } catch {
    return '';
  }
}

/**
 * Codex's npm script only starts the packaged program, whose console window nobody could hide then.
 * So the program is looked up in the places where npm and pnpm put it.
 */
function nativeCodexBinary(
  script: string,
  arch: string,
  exists: (path: string) => boolean,
): string | undefined {
  const packageFolder = win32.dirname(win32.dirname(script));
  const scope = win32.dirname(packageFolder);
  const names = [win32.basename(scope), win32.basename(packageFolder), win32.basename(script)];
  if (names.join('/').toLowerCase() !== '@openai/codex/codex.js') return undefined;

  const cpu = { x64: 'x86_64', arm64: 'aarch64' }[arch];
  if (cpu === undefined) return undefined;
  const platformPackage = `codex-win32-${arch}`;
  const homes = [
    win32.join(packageFolder, 'node_modules', '@openai', platformPackage),
    win32.join(scope, platformPackage),
    packageFolder,
  ];
  return homes
    .flatMap((home) =>
      ['bin', 'codex'].map((tail) => win32.join(home, 'vendor', `${cpu}-pc-windows-msvc`, tail, 'codex.exe')),
    )
    .find(exists);
}
