import { existsSync, statSync } from 'node:fs';
import { type Command, CommandInput, misuse } from './command';
import type { ShellEnvironment } from './place';
import { readText } from './text-file';

/** Options that every command takes. */
export const COMMON_OPTIONS = {
  '--json': 'answer with one JSON object: {"ok": true, "data": …} or {"ok": false, "error": …}',
  '--project <id>': "another project of the same organization than this folder's",
  '-h, --help': 'what the command takes',
};

/** The words of a command without its arguments. */
export const wordsOf = ({ usage }: Command) => usage.split(' ').filter((part) => /^\w/.test(part));

/** The command that the arguments begin with: the longest one that fits. */
export function findCommand(commands: readonly Command[], args: readonly string[]): Command | undefined {
  return commands
    .filter((command) => wordsOf(command).every((word, i) => args[i] === word))
    .sort((a, b) => wordsOf(b).length - wordsOf(a).length)[0];
}

interface Option {
  name: string;
  takesValue: boolean;
  /** Its value is the file that has the text. */
  isFile?: boolean;
}

function optionsOf(command?: Command): Map<string, Option> {
  const options = new Map<string, Option>();
  for (const spelling of Object.keys({ ...command?.options, ...COMMON_OPTIONS })) {
    const flags = spelling.match(/(?<=^|, )-{1,2}[\w-]+/g) ?? [];
    const option = { name: flags.at(-1)!.replace(/^-+/, ''), takesValue: spelling.includes('<') };
    for (const flag of flags) options.set(flag, option);
  }
  return options;
}

const placesOf = ({ usage }: Command) => usage.match(/[<[][\w-]+(\.\.\.)?[>\]]/g) ?? [];
const keyOf = (place: string) => place.replace(/[^\w-]/g, '');

/**
 * Systems limit how long a command line may be, so whatever a command takes may also stand in a file: `--markdown-file text.md`
 * for `--markdown <text>`, `--sql-file rows.sql` for `<sql...>`.
 */
function withFiles(options: Map<string, Option>, command: Command): Map<string, Option> {
  const valued = [...options.values()].filter(({ takesValue }) => takesValue).map(({ name }) => name);
  const files = [...valued, ...placesOf(command).map(keyOf)].map(
    (name) => [`--${name}-file`, { name, takesValue: true, isFile: true }] as const,
  );
  return new Map([...files, ...options]);
}

/** As `"$(cat file)"` would give it. An empty file is what a failed command left, and would wipe out what is there. */
function textIn(file: string): string {
  const text = readText(file).trimEnd();
  if (!text) throw misuse(`There is no text in ${file}.`);
  return text;
}

const readFlag = (arg: string) => arg.split(/=(.*)/s) as [flag: string, attached?: string];

/**
 * The arguments as they were written. Bash on Windows takes "/cart works" for a file in the folder that it is installed in, and names
 * that folder in front. Whoever means a file there gets it.
 */
export function asWritten(args: readonly string[], { BRIMLET_BASH_ROOT = '' }: ShellEnvironment): string[] {
  const root = BRIMLET_BASH_ROOT.replaceAll('\\', '/').replace(/\/$/, '');
  const isFile = (path: string) => existsSync(path) && statSync(path).isFile();
  const written = (text: string) =>
    root && text.startsWith(`${root}/`) && !isFile(text) ? text.slice(root.length) : text;
  return args.map((arg) => {
    const [flag, attached] = readFlag(arg);
    return arg.startsWith('-') && attached !== undefined ? `${flag}=${written(attached)}` : written(arg);
  });
}

/** What every command takes may also stand in front of one, or among its words: here it moves behind them. */
export function wordsFirst(args: readonly string[]): readonly string[] {
  const common = optionsOf();
  const words: string[] = [];
  const moved: string[] = [];
  let at = 0;
  while (at < args.length) {
    const arg = args[at]!;
    const [flag, attached] = readFlag(arg);
    const option = common.get(flag);
    if (!option && arg.startsWith('-')) break;
    const end = at + (option?.takesValue && attached === undefined ? 2 : 1);
    (option ? moved : words).push(...args.slice(at, end));
    at = end;
  }
  return [...words, ...moved, ...args.slice(at)];
}

/** Reads what follows the command's words. */
export function readInput(command: Command, args: readonly string[]): CommandInput {
  const words = wordsOf(command);
  const name = `brimlet ${words.join(' ')}`;
  const hint = `\`${name} --help\` says what it takes.`;
  const options = withFiles(optionsOf(command), command);
  const given: [string, string][] = [];
  const plain: string[] = [];

  const rest = args.slice(words.length);
  for (let i = 0; i < rest.length; i += 1) {
    const arg = rest[i]!;
    if (arg === '--') {
      plain.push(...rest.slice(i + 1));
      break;
    }
    // A lone dash, a negative number and a sentence that begins with an option are values.
    if (!/^-{1,2}[a-z][^\s=]*(=|$)/i.test(arg)) {
      plain.push(arg);
      continue;
    }
    const [flag, attached] = readFlag(arg);
    const option = options.get(flag);
    if (!option) throw misuse(`\`${name}\` has no option ${flag}. ${hint}`);
    if (!option.takesValue) {
      // `--pass=false` would otherwise say that it passed.
      if (attached !== undefined) throw misuse(`${flag} takes no value. ${hint}`);
      given.push([option.name, 'true']);
      continue;
    }
    const value = attached ?? rest[++i];
    if (value === undefined || (attached === undefined && options.has(value)))
      throw misuse(`${flag} needs a value. ${hint}`);
    given.push([option.name, option.isFile ? textIn(value) : value]);
  }

  if (!given.some(([key]) => key === 'help')) {
    for (const place of placesOf(command)) {
      const key = keyOf(place);
      if (given.some(([name]) => name === key)) continue;
      // An unquoted sentence arrives as many words.
      const value = place.includes('...') ? plain.splice(0).join(' ') : plain.shift();
      // `"$ID"` that was never set arrives as nothing; only what is stored may be nothing.
      if (value || (value === '' && key === 'value')) given.push([key, value]);
      else if (place.startsWith('<')) throw misuse(`\`${name}\` needs ${place}. ${hint}`);
    }
    if (plain.length > 0) throw misuse(`\`${name}\` has no use for "${plain.join(' ')}". ${hint}`);
  }
  return new CommandInput(given);
}
