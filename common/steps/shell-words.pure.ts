/**
 * Reading command lines that agents wrote. Nothing here runs them: a wrong reading costs a wrong
 * title, never more. Separators inside quotes belong to an argument ("grep 'a|b' notes.md" is one
 * command), so every splitter here steps over quoted stretches.
 */

/** Programs whose "-c" holds the command that really runs. */
const SHELLS: ReadonlySet<string> = new Set(['bash', 'zsh', 'sh', 'dash', 'ksh', 'fish']);
/** Those of Windows take all that follows as the command. */
const WINDOWS_SHELLS: ReadonlyMap<string, RegExp> = new Map([
  ['cmd', /^\/c$/i],
  ['powershell', /^-c(ommand)?$/i],
  ['pwsh', /^-c(ommand)?$/i],
]);

/** The command that a call of a shell is for; nothing for any other program. */
export function scriptIn(program: string, args: readonly string[]): string | undefined {
  const name = program.toLowerCase().replace(/\.exe$/, '');
  const isOwn = SHELLS.has(name);
  const flag = isOwn ? /^-[a-z]*c$/i : WINDOWS_SHELLS.get(name);
  const at = flag ? args.findIndex((arg) => flag.test(arg)) : -1;
  if (at < 0) return undefined;
  return (isOwn ? (args[at + 1] ?? '') : args.slice(at + 1).join(' ')).trim() || undefined;
}

const runs = new Map<string, RegExp>();

/** A run of text without any of these characters, which are those that can mean something. */
function without(characters: string): RegExp {
  const run = runs.get(characters) ?? new RegExp(`[^${characters}]+`, 'y');
  runs.set(characters, run);
  return run;
}

const BLANK = /\s+/y;

/** Where a run ends that begins there. */
function endOf(run: RegExp, text: string, at: number): number {
  run.lastIndex = at;
  return run.test(text) ? run.lastIndex : at;
}

/** Where the quote that opens at `open` closes, or -1. */
function quoteEnd(text: string, open: number): number {
  const quote = text[open];
  let end = text.indexOf(quote!, open + 1);
  while (end > 0 && quote === '"' && isEscaped(text, open, end)) end = text.indexOf(quote, end + 1);
  return end;
}

/** Whether an odd number of backslashes stands before it, since the quote was opened. */
function isEscaped(text: string, open: number, at: number): boolean {
  let first = at;
  while (first - 1 > open && text[first - 1] === '\\') first--;
  return (at - first) % 2 === 1;
}

/** Where each "$(" closes, by where it opens. All at once: they may be nested thousands deep. */
function substitutionEnds(text: string): ReadonlyMap<number, number> {
  const ends = new Map<number, number>();
  if (!text.includes('$(') || !text.includes(')')) return ends;
  const open: number[] = [];
  for (let at = 0; at < text.length; at++) {
    if (text[at] === '(') open.push(at);
    else if (text[at] === ')') ends.set((open.pop() ?? 0) - 1, at);
  }
  return ends;
}

/**
 * Cuts at every separator outside quotes; the pieces are trimmed and never empty. With "$(" among the
 * separators, commands inside substitutions become pieces too; otherwise a substitution is stepped over.
 */
export function splitCommands(command: string, separators: readonly string[]): string[] {
  const opensSubstitutions = separators.includes('$(');
  const ends = opensSubstitutions ? undefined : substitutionEnds(command);
  const blocks = separators.includes('{') ? '{}' : '';
  const run = without(`"'\\\\\`|&;\\n${blocks}${ends?.size === 0 ? '' : '$'}`);
  const mayCut = new Set(separators.map((separator) => separator[0]));
  const pieces: string[] = [];
  let start = 0;
  let at = 0;
  let closing = -1;
  while (at < command.length) {
    if (at === start) at = start = endOf(BLANK, command, at);
    const plain = endOf(run, command, at);
    if (plain > at) {
      at = plain;
      continue;
    }
    const char = command[at];
    if (char === '\\') at += 2;
    else if (at === closing) at++;
    else if (char === '"' || char === "'") {
      const end = quoteEnd(command, at);
      // A command inside double quotes stays visible: only the quotes themselves are stepped over.
      const opens = opensSubstitutions && char === '"' && runsCommand(command.slice(at + 1, end));
      if (opens) closing = end;
      at = end > 0 && !opens ? end + 1 : at + 1;
    } else {
      const end = (char === '$' && ends?.get(at)) || -1;
      const cuts = end < 0 && mayCut.has(char);
      const separator = cuts ? separators.find((each) => command.startsWith(each, at)) : undefined;
      if (separator) {
        if (at > start) pieces.push(command.slice(start, at));
        start = at + separator.length;
        at = start;
      } else at = end > 0 ? end + 1 : at + 1;
    }
  }
  pieces.push(command.slice(start));
  return pieces.map((piece) => piece.trim()).filter((piece) => piece !== '');
}

const runsCommand = (quoted: string) => /(^|[^\\])(\$\(|`)/.test(quoted);

/**
 * The words of a command line as the shell would hand them on: quotes are removed, wherever in a word
 * they stand, and a substitution is part of its word. A quote that is never closed is an ordinary
 * character, and so is a backslash that escapes nothing, because paths on Windows are full of them.
 */
export function argsOf(command: string): string[] {
  const words: string[] = [];
  const ends = substitutionEnds(command);
  const run = without(`"'\\\\\\s${ends.size > 0 ? '$' : ''}`);
  let word: string | undefined;
  let at = 0;
  const take = (text: string, end: number) => {
    word = (word ?? '') + text;
    at = end;
  };
  while (at < command.length) {
    const char = command[at] ?? '';
    const next = command[at + 1] ?? '';
    const plain = endOf(run, command, at);
    const quoted = char === '"' || char === "'" ? quoteEnd(command, at) : -1;
    const substituted = (char === '$' && ends.get(at)) || -1;
    if (plain > at) take(command.slice(at, plain), plain);
    else if (quoted > 0) {
      const inside = command.slice(at + 1, quoted);
      take(char === '"' ? inside.replace(/\\(["\\$`])/g, '$1') : inside, quoted + 1);
    } else if (substituted > 0) take(command.slice(at, substituted + 1), substituted + 1);
    else if (/\s/.test(char)) {
      if (word !== undefined) words.push(word);
      word = undefined;
      at = endOf(BLANK, command, at);
    } else if (char === '\\' && next === '\n') at += 2;
    else if (char === '\\' && /[\s"']/.test(next)) take(next, at + 2);
    else take(char, at + 1);
  }
  if (word !== undefined) words.push(word);
  return words;
}

/**
 * Plain words for reading the product's own short commands: a quoted run is a word without its quotes,
 * there are no escapes, and an unclosed quote stays part of an ordinary word.
 */
export function commandWords(text: string): string[] {
  return [...text.matchAll(/"([^"]*)"|'([^']*)'|\S+/g)].map((match) => match[1] ?? match[2] ?? match[0]);
}

const BLOCK_SEPARATORS = ['||', '&&', ';', '|', '&', '\n', '$(', '`', '{', '}'];

/** Every command inside a command line, those in substitutions and blocks included. */
export const commandSegments = (command: string): string[] => splitCommands(command, BLOCK_SEPARATORS);

/** The program's own name: no folders, no Windows suffix. */
export function basename(token: string): string {
  const leaf = token.slice(token.lastIndexOf('/') + 1) || token;
  return leaf.replace(/\.(exe|cmd|bat)$/i, '');
}

const WRAPPERS = new Set('sudo env command nohup time npx bunx pnpx exec caffeinate'.split(' '));
const WRAPPER_PAIRS = new Set(['pnpm dlx', 'yarn dlx', 'bun x']);
export const ENV_ASSIGNMENT = /^[A-Za-z_]\w*=/;

/** Where the program stands behind assignments and wrappers ("PORT=3000 npx -y codex"), or -1. */
export function commandWordIndex(tokens: readonly string[]): number {
  let at = 0;
  while (at < tokens.length) {
    const token = tokens[at] ?? '';
    if (ENV_ASSIGNMENT.test(token)) at++;
    else if (WRAPPER_PAIRS.has(`${basename(token)} ${tokens[at + 1]}`)) at += 2;
    else if (WRAPPERS.has(basename(token))) {
      at++;
      while (tokens[at]?.startsWith('-')) at++;
    } else return at;
  }
  return -1;
}
