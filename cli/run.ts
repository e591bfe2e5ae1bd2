/*
 * Takes a command line from its raw arguments to text and an exit code, which it hands back
 * instead of printing. Help comes first and needs only the command tables. Otherwise the command
 * is found, its input read, the caller's place worked out and the role checked, and only then is
 * the daemon connected and the command run. Refusals thrown along the way become output in one
 * catch.
 */
import { Whereabouts } from '@/common/records/whereabouts';
import { messageOf } from '@/common/text/error-message.pure';
import { version } from '@/package.json';
import { asWritten, findCommand, readInput, wordsFirst, wordsOf } from './arguments';
import { connect, readSession } from './client';
import { answerBy, type Command, CommandRefusal, type Daemon, type Group, misuse } from './command';
import { COMMAND_GROUPS } from './commands';
import { commandHelp, commandsBelow, EXIT_CODES, groupHelp, toolHelp } from './help';
import { findPlace, type ShellEnvironment } from './place';
import { refuseForeign } from './role-limits';

export interface Printed {
  out?: string;
  /** What went wrong, for standard error. */
  complaint?: string;
  exitCode: number;
}

const say = (out: string, exitCode = 0): Printed => ({ out, exitCode });

/** Does what the arguments say. Everything it does comes back as text and exit code. */
export async function runBrimlet(given: readonly string[], env: ShellEnvironment): Promise<Printed> {
  const args = wordsFirst(asWritten(given, env));
  // Read ahead of the try, so that a failure can be answered as JSON too.
  const asJson = args.includes('--json');
  try {
    // The await keeps a failing command inside this try; without it the rejection would pass the
    // catch by.
    return answerHelp(args) ?? (await runCommand(args, env, asJson));
  } catch (error) {
    const { code, message, status, details } = error instanceof CommandRefusal ? error : unexpected(error);
    // A code that the table doesn't list ends with 1.
    const exitCode = EXIT_CODES[code] ?? 1;
    // With --json a failure goes to out as well, so that its reader finds an answer in the same
    // stream either way.
    return asJson
      ? say(JSON.stringify({ ok: false, error: { code, message, status, details } }), exitCode)
      : { complaint: message, exitCode };
  }
}

async function runCommand(args: readonly string[], env: ShellEnvironment, asJson: boolean): Promise<Printed> {
  const command = findCommand(
    COMMAND_GROUPS.flatMap((group) => group.commands),
    args,
  );
  if (!command) throw unknownCommand(args);
  const input = readInput(command, args);
  // Stands before the place and the session, so that the help of a command needs neither.
  if (input.has('help')) return say(commandHelp(command, COMMAND_GROUPS));

  const place = findPlace(env, input.text('project'));
  // Comes before the session is read, so a role that may not do this causes no request.
  refuseForeign(command, place);
  const daemon = connect(readSession(), place);
  // Asks the app only when the option, the run and the folder all named no project. This fills in
  // the same object that connect was given.
  place.projectId ??= await openProject(daemon);
  const data = await command.run(input, { ...daemon, place });
  // Data that is undefined becomes null, since JSON would otherwise drop the field.
  return say(
    asJson
      ? JSON.stringify({ ok: true, ...(command.json?.(data) ?? { data: data ?? null }) })
      : command.print(data),
    command.exitCode?.(data) ?? 0,
  );
}

/** The one that is open in the app at this moment, for who stands in none. */
async function openProject({ get }: Daemon): Promise<string | undefined> {
  return answerBy(Whereabouts, await get('/status')).project?.id;
}

/** Help in all the ways people ask for it. */
function answerHelp(args: readonly string[]): Printed | undefined {
  const [first, ...rest] = args.filter((arg) => arg !== '--json');
  if (first === '--version' || first === '-v') return say(version);
  if (first === undefined || first === '--help' || first === '-h') return say(toolHelp(COMMAND_GROUPS));
  if (first === 'help') {
    const [topic] = rest;
    if (topic === undefined) return say(toolHelp(COMMAND_GROUPS));
    const group = findGroup(topic);
    if (!group) throw misuse(`There is no guide to "${topic}". \`brimlet help\` lists them.`);
    return say(groupHelp(group));
  }
  const group = findGroup(first);
  // The help of a single command is its own.
  if (!group || findCommand(group.commands, args)) return undefined;
  const asksForHelp = rest.includes('--help') || rest.includes('-h');
  // Words that fit no command of the group give undefined, which sends them on to runCommand to be
  // refused with a hint.
  return rest.length === 0 || asksForHelp ? say(groupHelp(group)) : undefined;
}

/** By its name, or by the first word of one of its commands. */
const findGroup = (name: string): Group | undefined =>
  COMMAND_GROUPS.find((group) => group.name === name) ??
  COMMAND_GROUPS.find(({ commands }) => commands.some((command) => wordsOf(command)[0] === name));

function unknownCommand(args: readonly string[]): CommandRefusal {
  const words = args.filter((arg) => !arg.startsWith('-'));
  const below: Command[] = commandsBelow(COMMAND_GROUPS, words);
  // When nothing lies below the words, the commands of the first word's group are offered instead.
  const known = below.length > 0 ? below : (findGroup(words[0] ?? '')?.commands ?? []);
  const hint =
    known.length > 0
      ? `There are: ${known.map(({ usage }) => `\`brimlet ${usage}\``).join(', ')}.`
      : '`brimlet help` lists what there is.';
  return misuse(`\`brimlet ${words.join(' ')}\` is not a command. ${hint}`);
}

/**
 * Gives whatever was thrown a code and a message, so that the catch deals with one shape.
 */
const unexpected = (error: unknown) =>
  new CommandRefusal('internal', `The brimlet tool failed: ${messageOf(error)}`);
