import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { commandWords, splitCommands } from '@/common/steps/shell-words.pure';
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
  /** It runs changed code without being started anew. */
  noticesChanges: boolean;
  /** Node's own watcher runs it, or some of it, or only what works beside its pages. */
  nodeWatches?: 'all' | 'some' | 'beside';
}

const PYTHON_APP = 'api.index:app';

/** Their open pages show changed code without being loaded again. */
const REFRESHING =
  /\b(next|nuxt|nuxi|vite|remix|react-router|astro|expo|ng|gatsby|webpack|parcel|react-scripts|browser-sync|live-server)\b/;

/** So do these; one that isn't known here is only started more often than it needs. */
const WATCHING = /(?:^|\s)--?(?:watch|reload|hot)\b|\b(?:watch|nodemon|wrangler|runserver)\b/;

/** With such an option Node watches the files that it runs. Others that take one are only listened to in vain. */
const NODE_WATCHES = /\s--watch\b/;

/** How a command calls a package manager, maybe behind settings: `NODE_ENV=test npm run page`. */
function managerCall(words: readonly string[]): string[] {
  const at = words.findIndex(
    (word, index) =>
      /^(?:npm|pnpm|yarn|bun)$/.test(word) && (index === 0 || /^--$|^\w+=/.test(words[index - 1]!)),
  );
  return at < 0 ? [] : words.slice(at);
}

/** The programs that a command leaves running, also by way of other scripts: `npm run shop & npm run api`. */
function programsOf(
  command: string,
  scripts: Record<string, string>,
  passed: readonly string[] = [],
): string[] {
  const last = splitCommands(command, ['&&', '||', ';']).at(-1) ?? '';
  return splitCommands(last, ['&']).flatMap((program) => {
    const words = commandWords(program);
    const named = managerCall(words).find((word) => scripts[word]);
    if (named && !passed.includes(named)) return programsOf(scripts[named]!, scripts, [...passed, named]);
    // concurrently "vite" "node api.js"
    const several = words.filter((word) => /\s/.test(word));
    const rest = words.filter((word) => !several.includes(word));
    // What only starts others, such as `concurrently -k`, is none of them.
    const startsOthers = several.length > 0 && rest.filter((word) => !word.startsWith('-')).length === 1;
    const own = startsOthers ? [] : [rest.join(' ')];
    return [...own, ...several.flatMap((one) => programsOf(one, scripts, passed))];
  });
}

/**
 * What has to stand before an option that is meant for the program which a script starts in the end, maybe by way of others. Each npm
 * takes options for its own up to two dashes. The others hand them on, and a program takes what follows them for files.
 */
function dashesWithin(command: string, scripts: Record<string, string>, passed: readonly string[]): string[] {
  const last = splitCommands(command, ['&&', '||', ';', '&']).at(-1) ?? '';
  const call = managerCall(commandWords(last));
  const own = call[0] === 'npm' && !call.includes('--') ? ['--'] : [];
  const named = call.find((word) => scripts[word]);
  if (!named || passed.includes(named)) return own;
  return [...own, ...dashesWithin(scripts[named]!, scripts, [...passed, named])];
}

/**
 * What serves the folder on the port, from its own files; nothing when it has nothing to run. The app's kind only says
 * which of two fitting scripts is meant.
 */
export function planFor(
  cwd: string,
  kind: string,
  port: number,
  { tunnel = false, refusesPort = false }: { tunnel?: boolean; refusesPort?: boolean } = {},
): DevServerPlan | null {
  const scripts = scriptsIn(cwd);
  const script = chooseScript(scripts, kind);
  const env = { PORT: String(port) };
  if (script) {
    const flavor = /\bexpo\b/.test(scripts[script]!) ? 'expo' : 'web';
    const command = packageManager(cwd);
    const own = command === 'pnpm' || command === 'yarn' ? [] : ['--'];
    const dashes = [...own, ...dashesWithin(scripts[script]!, scripts, [script])];
    const args = ['run', script, ...(refusesPort ? [] : [...dashes, '--port', String(port)])];
    if (flavor === 'expo') args.push('--go', ...(tunnel ? ['--tunnel'] : []));
    const runs = scripts[script]!;
    const programs = programsOf(runs, scripts);
    const noticesChanges = programs.every((program) => REFRESHING.test(program) || WATCHING.test(program));
    const how = { noticesChanges, nodeWatches: watchedByNode(programs) };
    return { command, args, env: { ...env, BROWSER: 'none' }, script, flavor, runs, ...how };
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
    noticesChanges: true,
  };
}

function watchedByNode(programs: readonly string[]): DevServerPlan['nodeWatches'] {
  if (!programs.some((program) => NODE_WATCHES.test(program))) return undefined;
  if (programs.length === 1) return 'all';
  return programs.some((program) => REFRESHING.test(program)) ? 'beside' : 'some';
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
