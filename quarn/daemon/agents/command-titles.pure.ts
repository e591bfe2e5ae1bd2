import { firstText } from '@/common/daemon/json.pure';
import { argsOf, ENV_ASSIGNMENT, scriptIn, splitCommands } from '@/common/steps/shell-words.pure';
import { redact } from '@/quarn/daemon/server/redact.pure';
import { vocabularyTitle } from './command-title-rules';
import { base, short } from './step-language.pure';

/** The shape of an ordinary program's name. */
const COMMAND_WORD = /^[a-z][\w+-]{0,30}$/i;
/** Our folders end in the short id of what they hold; such a word names a place, not a program. */
const OUR_APP_FOLDER = /(^|-)[0-9a-f]{8}$/i;

const MAX_SHELL_DEPTH = 3;
/** Each layer is read anew, and nobody wraps a command that often. */
const MAX_LAYERS = 6;
/** A title needs the first words only, and `npx npx npx …` must not lead anywhere deep. */
const MAX_WORDS = 500;

/**
 * The title of a shell command: what it did, never how. The agent's own description of the call is only
 * the fallback, so that all titles read in one voice.
 */
export function describeCommand(command: unknown, description?: unknown): string {
  const text = firstText(command) ?? '';
  if (reviewsProjectInstructionsAndRecords(text)) return 'Review project instructions and records';
  const own = principalWords(text);
  const title = vocabularyTitle(own);
  return title ? redact(title) : fallbackCommandTitle(own[0], description);
}

/** Work that is handed on, what is done in a connected app and what is published have steps of their own, which say more. */
const TOLD = /^(?:agent (?:run|spawn)|connection (?:run|connect)|deploy)(?: |$)/;

/** Whether Brimlet records itself what comes of a command. */
export function isToldByBrimlet(command: string | undefined): boolean {
  const [program = '', ...args] = principalWords(command ?? '');
  return base(program) === 'brimlet' && TOLD.test(args.join(' '));
}

function principalWords(text: string): string[] {
  const words = argsOf(principalCommand(text));
  const start = words.findIndex((word) => !ENV_ASSIGNMENT.test(word));
  return start < 0 ? [] : words.slice(start, start + MAX_WORDS);
}

/** The one command worth naming, out of every wrapper, shell and compound around it. */
function principalCommand(text: string): string {
  let inner = text;
  for (let layer = 0; layer < MAX_LAYERS; layer++) {
    const next = principalSegment(unwrapShell(withoutWrappers(inner)));
    if (next === inner) break;
    inner = next;
  }
  return inner;
}

const WRAPPER =
  /^(?:sudo(?:\s+-[ugh]\s+[^-\s]\S*|\s+-\S+)*|g?timeout(?:\s+-\S+)*\s+[\d.]+[smhd]?|nohup|time|exec)\s+(?=\S)/;

function withoutWrappers(command: string): string {
  let inner = command.trim();
  while (WRAPPER.test(inner)) inner = inner.replace(WRAPPER, '');
  return inner;
}

/** The script inside `bash -lc "..."`, or the command unchanged. */
export function unwrapShell(command: string, depth = 0): string {
  if (depth >= MAX_SHELL_DEPTH) return command;
  const [program, ...args] = argsOf(command);
  const script = program && scriptIn(base(program), args);
  return script ? unwrapShell(script, depth + 1) : command;
}

const SEPARATORS = ['&&', '||', ';', '|', '\n'];
const SETUP = /^(?:(?:cd|export|set|source)(?!\w)|\.(?:\s|$))/;
const KEYWORD = /^(?:do|done|then|fi|else|elif|esac|;;)$/i;
const BLOCK_HEADER = /^(?:for|while|until|if|case)\b/i;

/** The first part of a compound command that does something, past setup and the frame of loops. */
function principalSegment(command: string): string {
  const parts = splitCommands(command, SEPARATORS)
    .map((part) => part.replace(/^(?:(?:do|then|else)\s+|(?:[({]\s*)+)/i, '').trim())
    .filter((part) => part !== '');
  const meaningful = parts.find(
    (part) =>
      !SETUP.test(part) &&
      !KEYWORD.test(part) &&
      !BLOCK_HEADER.test(part) &&
      !(ENV_ASSIGNMENT.test(part) && argsOf(part).every((word) => ENV_ASSIGNMENT.test(word))),
  );
  return meaningful ?? parts[0] ?? command;
}

const READS_INSTRUCTIONS = /\.brimlet[/\\]instructions|[/\\]skills[/\\][^\s"']{1,200}[/\\]SKILL\.md/i;
const READS_RECORDS = /\bbrimlet\s+(?:task\s+show|(?:artifact|decision|doc|requirement|goal)\s+list)\b/i;
const CHANGES = [
  /\b(?:apply_patch|rm|mv|cp|touch|mkdir)\b/i,
  /\bbrimlet\s+\w+\s+(?:create|add|update|remove|delete|set|move|deploy)\b/i,
  /\bsed\b[^;&|\r\n]{0,2000}?\s-i(?=[\s.]|$)/i,
];

/** A batch that only reads the role's instructions and the project's records, as agents do at the start. */
function reviewsProjectInstructionsAndRecords(command: string): boolean {
  return (
    READS_INSTRUCTIONS.test(command) &&
    READS_RECORDS.test(command) &&
    !CHANGES.some((change) => change.test(command))
  );
}

function fallbackCommandTitle(program: string | undefined, description?: unknown): string {
  const own = typeof description === 'string' ? short(description, 60) : '';
  if (own !== '') return redact(own);
  const word = program ? base(program) : '';
  const namable = COMMAND_WORD.test(word) && !OUR_APP_FOLDER.test(word);
  return namable ? redact(`Run the ${word} command`) : 'Run a command';
}
