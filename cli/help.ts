/*
 * Builds the help texts from the same groups and commands that are run, and holds the exit code
 * for each kind of refusal. There are three levels, the whole tool, one group and one command,
 * each made of tables put together with `lines`. The numbers in EXIT_CODES are told in words in
 * toolHelp, so the two have to be changed together.
 */
import { COMMON_OPTIONS, wordsOf } from './arguments';
import type { Command, Group } from './command';
import { lines, table } from './print';

/** How the tool exits, by the code of a failure. Anything else is 1. */
export const EXIT_CODES: Readonly<Record<string, number>> = {
  usage: 2,
  bad_request: 2,
  unauthorized: 3,
  not_connected: 3,
  out_of_scope: 4,
  owner_only: 4,
  manager_only: 4,
  not_your_part: 4,
  awaiting_approval: 5,
};

const FROM_FILE =
  'A long text goes in as a file, and on Windows any of several lines: `--markdown-file <file>` for `--markdown <text>`, `--sql-file <file>` for `<sql...>`, and so on.';

/**
 * The lookahead skips empty lines, so they get no trailing spaces: "a", an empty line and "b"
 * become "  a", an empty line and "  b".
 */
const indented = (text: string) => text.replace(/^(?=.)/gm, '  ');

const commandTable = (commands: readonly Command[]) =>
  indented(
    table(
      commands.map(({ usage, about }) => [`brimlet ${usage}`, about]),
      '',
    ),
  );

export const toolHelp = (groups: readonly Group[]) =>
  lines(
    'brimlet: what Brimlet offers to the agents and people who work in its projects.\n',
    indented(
      table(
        groups.map(({ name, about }) => [name, about]),
        '',
      ),
    ),
    '\n`brimlet help <name>` is the guide to one of them, `brimlet <command> --help` what a command takes.',
    'Say --json to get one JSON object as the answer.',
    FROM_FILE,
    '\nIt exits with 0 when all went well, 2 for a wrong call, 3 when Brimlet is not running or not signed in, 4 for',
    'what is not yours to do, 5 while the owner has not approved, and 1 for every other failure.',
  );

/**
 * A group without a guide starts right with its commands.
 */
export const groupHelp = ({ guide, commands }: Group) =>
  lines(
    guide && `${guide}\n`,
    commandTable(commands),
    '\n`brimlet <command> --help` says what a command takes.',
    FROM_FILE,
  );

/** With those that begin like it, such as `verify app` for `verify`. */
export function commandHelp(command: Command, groups: readonly Group[]): string {
  // A command's own words match themselves, so it has to be taken out of its list. Words are
  // compared by position from the first one on: `verify` finds `verify app`, while `app` alone
  // doesn't.
  const below = commandsBelow(groups, wordsOf(command)).filter((other) => other !== command);
  return lines(
    `brimlet ${command.usage}\n`,
    `${command.about}.\n`,
    indented(table(Object.entries({ ...command.options, ...COMMON_OPTIONS }), '')),
    [command.usage, ...Object.keys(command.options ?? {})].some((part) => part.includes('<')) &&
      `\n${FROM_FILE}`,
    below.length > 0 && `\n${commandTable(below)}`,
  );
}

/** The commands whose words begin like this, for somebody who wrote only a part of one. */
export const commandsBelow = (groups: readonly Group[], words: readonly string[]) =>
  groups.flatMap(({ commands }) =>
    commands.filter((command) => words.every((word, i) => wordsOf(command)[i] === word)),
  );
