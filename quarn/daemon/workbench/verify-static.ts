import { existsSync, readdirSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { extname, join, relative, resolve, sep } from 'node:path';
import { recordOf } from '@/common/daemon/json.pure';
import { MADE_IN_APPS } from '@/common/files/made-folders.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { packageIn } from '@/quarn/daemon/apps/project-runtime';
import { isInside } from '@/system/safe-path';
import { EnvironmentReader } from './environment-reader';
import { joined, RouteReader } from './route-reader';
import { ServedRoutes } from './served-routes';

/**
 * Whether an app's code keeps what its manifest promises. A pass that isn't one hands the owner a form whose settings
 * nobody reads, while a failure that isn't one costs an agent another look: what can't be told has failed. Only of what answers
 * requests there are too many kinds to know them all, so there it is neither.
 */
export type StaticCheck =
  | { rule: 'file-exists'; path: string }
  | { rule: 'package-dep'; name: string }
  | { rule: 'env-read'; keys: string[] }
  | { rule: 'grep'; pattern: string; include?: string; mustMatch?: boolean }
  | { rule: 'route-exists'; path: string; method?: string };

export interface StaticCheckResult {
  ok: boolean;
  /** A short sentence; of a failure, what is missing or in the way. */
  output: string;
  /** The code doesn't show whether it holds. */
  unknown?: true;
}

const CODE_EXTENSIONS = ['.ts', '.tsx', '.js', '.jsx', '.mjs', '.cjs', '.py'];
/** What an agent app does stands in its instructions. */
const SOURCE_EXTENSIONS: ReadonlySet<string> = new Set([...CODE_EXTENSIONS, '.json', '.md']);
const MAX_FILES = 4_000;
const MAX_FILE_BYTES = 512 * 1024;

const passed = (output: string): StaticCheckResult => ({ ok: true, output });
const failed = (output: string): StaticCheckResult => ({ ok: false, output });

export function runStaticCheck(folder: string, check: StaticCheck): StaticCheckResult {
  try {
    switch (check.rule) {
      case 'file-exists':
        return isWithin(folder, check.path) && existsSync(join(folder, check.path))
          ? passed(`${check.path} is there.`)
          : failed(`${check.path} is missing.`);
      case 'package-dep':
        return declares(folder, check.name);
      case 'env-read':
        return readsKeys(folder, check.keys);
      case 'grep':
        return grep(folder, check);
      case 'route-exists':
        return servesRoute(folder, check);
      default:
        return failed(`This is an unsupported static check: ${(check as { rule: unknown }).rule}.`);
    }
  } catch (error) {
    return failed(`The check can't be read: ${messageOf(error)}`);
  }
}

const isWithin = (folder: string, path: string) => isInside(resolve(folder), resolve(folder, path));

function declares(folder: string, name: string): StaticCheckResult {
  const manifest = packageIn(folder);
  if (!manifest) return failed(`There is no package.json that can be read, so ${name} isn't declared.`);
  const isDeclared = [manifest.dependencies, manifest.devDependencies].some((list) =>
    Object.hasOwn(recordOf(list), name),
  );
  return isDeclared ? passed(`${name} is declared.`) : failed(`package.json doesn't declare ${name}.`);
}

// Files

/** The app's own source files. The walk runs on the daemon's thread, so it is bounded whatever it meets. */
function collectSourceFiles(folder: string): string[] {
  const files: string[] = [];
  const walked = new Set<string>();
  const walk = (at: string) => {
    // A link can lead back to where it is.
    const real = realpathSync(at);
    if (walked.has(real)) return;
    walked.add(real);
    for (const name of readdirSync(at)) {
      if (files.length === MAX_FILES) return;
      if (MADE_IN_APPS.has(name)) continue;
      const path = join(at, name);
      const found = statSync(path, { throwIfNoEntry: false });
      if (found?.isDirectory()) quietly(() => walk(path));
      else if (found?.isFile() && found.size <= MAX_FILE_BYTES && SOURCE_EXTENSIONS.has(extname(name)))
        files.push(path);
    }
  };
  quietly(() => walk(folder));
  return files;
}

function quietly(work: () => void): void {
  try {
    work();
  } catch {
    // What can't be listed holds nothing.
  }
}

function read(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/** A path as manifests write it. */
const nameIn = (folder: string, path: string) => relative(folder, path).split(sep).join('/');

const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/-]/g, '\\$&');

/** The part of glob patterns that manifests use, anchored at the end of a path. */
export function globToRegExp(glob: string): RegExp {
  const translated = glob.replace(
    /\*\*\/?|\*|\?|\{([^}]*)\}|[^*?{]+|\{/g,
    (part, choices: string | undefined) => {
      if (part.startsWith('**')) return '.*';
      if (part === '*') return '[^/]*';
      if (part === '?') return '[^/]';
      if (choices !== undefined) return `(?:${choices.split(',').map(literal).join('|')})`;
      return literal(part);
    },
  );
  return new RegExp(`${translated}$`);
}

// Searches

function grep(
  folder: string,
  { pattern, include, mustMatch = true }: Extract<StaticCheck, { rule: 'grep' }>,
): StaticCheckResult {
  const searched = filesFor(folder, include);
  if (typeof searched === 'string') return failed(searched);
  if (searched.length === 0) return failed(`There is no file to search${include ? ` for ${include}` : ''}.`);
  if (!pattern) return failed('The check has an invalid pattern: an empty one matches everything.');
  let wanted: RegExp;
  try {
    wanted = new RegExp(pattern, 'm');
  } catch {
    return failed(`The check has an invalid pattern: ${pattern}`);
  }
  const found = searched.filter((path) => wanted.test(read(path))).map((path) => nameIn(folder, path));
  if (mustMatch)
    return found.length > 0 ? passed(`Found in ${found[0]}.`) : failed(`Nothing matches ${pattern}.`);
  return found.length > 0
    ? failed(`${pattern} must NOT appear, but does in ${found.join(', ')}.`)
    : passed(`${pattern} appears nowhere.`);
}

/** The files that a search is about; a text says why it can't be done. */
function filesFor(folder: string, include: string | undefined): string[] | string {
  if (!include) return collectSourceFiles(folder);
  if (/[*?{]/.test(include)) {
    const wanted = globToRegExp(include);
    return collectSourceFiles(folder).filter((path) => wanted.test(nameIn(folder, path)));
  }
  const path = join(folder, include);
  const file = isWithin(folder, include) ? statSync(path, { throwIfNoEntry: false }) : undefined;
  if (!file?.isFile()) return `There is no ${include}, so we cannot check it.`;
  return file.size <= MAX_FILE_BYTES ? [path] : `${include} is too large, so we cannot check it.`;
}

const isCode = (path: string) => CODE_EXTENSIONS.includes(extname(path));

/** Where a variable may be read, or a function look up whichever it is asked for. */
const LOOKS_UP = /env|settings/i;

function readsKeys(folder: string, keys: unknown): StaticCheckResult {
  if (!Array.isArray(keys) || keys.length === 0) return failed('The check names no keys to look for.');
  const readers = collectSourceFiles(folder)
    .filter(isCode)
    .flatMap((path) => {
      const code = read(path);
      // Reading code takes its time, so it is done only where the words in question stand.
      const isAbout = LOOKS_UP.test(code) || keys.some((key) => code.includes(key));
      return isAbout ? [new EnvironmentReader(path, code)] : [];
    });
  const askers = readers.flatMap((reader) => reader.askers());
  const missing = keys.filter((key) => !readers.some((reader) => reader.readsVariable(key, askers)));
  return missing.length === 0
    ? passed(`The code reads ${keys.join(', ')}.`)
    : failed(`The code never reads ${missing.join(', ')} from its environment.`);
}

const METHODS = ['GET', 'POST', 'PUT', 'PATCH', 'DELETE', 'HEAD', 'OPTIONS'];

function servesRoute(
  folder: string,
  { path, method }: Extract<StaticCheck, { rule: 'route-exists' }>,
): StaticCheckResult {
  const methods = method ? [method.toUpperCase()] : METHODS;
  const files = collectSourceFiles(folder).filter(isCode);
  const isServedBy = (file: string) => {
    const name = nameIn(folder, file);
    if (isRouteFile(name, path)) return new RouteReader(file, read(file)).exports(methods);
    return isFunctionFile(name, path) && new RouteReader(file, read(file)).answers(methods);
  };
  const served = new ServedRoutes(files.map((file) => ({ path: file, code: read(file) })));
  const found = files.find(isServedBy) ?? served.find(path, methods);
  const route = `${method ? `${method.toUpperCase()} ` : ''}${path}`;
  if (found) return passed(`${nameIn(folder, found)} serves ${route}.`);
  const perhaps = served.mayServe(path, methods);
  return perhaps
    ? {
        ...failed(`The code doesn't show whether ${nameIn(folder, perhaps)} serves ${route}.`),
        unknown: true,
      }
    : failed(`Nothing serves ${route}.`);
}

/** `api/health.ts` serves "/api/health", and so does `api/health/index.ts`. */
function isFunctionFile(name: string, path: string): boolean {
  const [, own] = /^(?:(?:src\/)?pages\/)?(api\/.+)\.\w+$/.exec(name) ?? [];
  return own?.replace(/\/index$/, '') === joined(path);
}

/** `app/health/route.ts` serves "/health"; a folder in parentheses is no part of the address. */
function isRouteFile(name: string, path: string): boolean {
  const folders = name.split('/');
  if (!/^route\.\w+$/.test(folders.pop() ?? '')) return false;
  const wanted = joined(path);
  return folders.some(
    (folder, at) =>
      folder === 'app' &&
      folders
        .slice(at + 1)
        .filter((part) => !/^\(.*\)$/.test(part))
        .join('/') === wanted,
  );
}
