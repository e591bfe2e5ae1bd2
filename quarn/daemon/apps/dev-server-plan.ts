import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { packageManager, pythonExecutable, scriptsIn } from './project-runtime';

type DevServerFlavor = 'web' | 'expo';

/** How an app's own server is started. */
export interface DevServerPlan {
  command: string;
  args: string[];
  env: Record<string, string>;
  /** The name of the package script, or what runs in its place. */
  script: string;
  flavor: DevServerFlavor;
  /** The command behind that name. */
  runs: string;
}

const PYTHON_APP = 'api.index:app';

/** Their open pages show changed code without being loaded again. */
const REFRESHING =
  /\b(next|nuxt|nuxi|vite|remix|react-router|astro|expo|ng|gatsby|webpack|parcel|react-scripts|browser-sync|live-server)\b/;

/**
 * What serves the folder on the port, from its own files; nothing when it has nothing to run. The app's kind only says
 * which of two fitting scripts is meant.
 */
export function planFor(
  cwd: string,
  kind: string,
  port: number,
  { tunnel = false }: { tunnel?: boolean } = {},
): DevServerPlan | null {
  const scripts = scriptsIn(cwd);
  const script = chooseScript(scripts, kind);
  const env = { PORT: String(port) };
  if (script) {
    const flavor = /\bexpo\b/.test(scripts[script]!) ? 'expo' : 'web';
    const command = packageManager(cwd);
    // These two hand the dashes on to the script, which then takes what follows for files.
    const dashes = command === 'pnpm' || command === 'yarn' ? [] : ['--'];
    const args = ['run', script, ...dashes, '--port', String(port)];
    if (flavor === 'expo') args.push('--go', ...(tunnel ? ['--tunnel'] : []));
    return { command, args, env: { ...env, BROWSER: 'none' }, script, flavor, runs: scripts[script]! };
  }
  if (!['api/index.py', 'requirements.txt'].every((name) => existsSync(join(cwd, name)))) return null;
  const address = ['--host', '127.0.0.1', '--port', String(port)];
  const runs = `uvicorn ${PYTHON_APP}`;
  return {
    command: pythonExecutable(cwd),
    args: ['-m', 'uvicorn', PYTHON_APP, ...address, '--reload'],
    env,
    script: runs,
    runs,
    flavor: 'web',
  };
}

export const refreshesPages = ({ runs }: Pick<DevServerPlan, 'runs'>): boolean => REFRESHING.test(runs);

/** By what a script plainly runs, then by its name. */
function chooseScript(scripts: Record<string, string>, kind: string): string | undefined {
  const running = (pattern: RegExp) => Object.keys(scripts).find((name) => pattern.test(scripts[name]!));
  const named = (name: string) => (scripts[name] ? name : undefined);
  const expo = running(/\bexpo\s+start\b/) ?? running(/\bexpo\b/);
  // Anything else with the word in it can be a migration, or a publish.
  const web =
    running(/\b(next|vite|remix|astro|nuxt)\s+dev\b/) ?? named('dev') ?? running(/^\s*[\w@./-]+\s+dev\b/);
  return (kind === 'mobile' ? (expo ?? web) : (web ?? expo)) ?? named('start');
}
