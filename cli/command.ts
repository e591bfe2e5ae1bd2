import type { Address, AnswerOf, QueryOf as LineQuery, PathOf, Takes } from '@/common/daemon/routes';
import { readAs, type Schema } from '@/common/records/schema';
import type { CallerPlace } from './place';

export type CommandQuery = Record<string, string | undefined>;

/** What is sent along, left out where the line takes nothing. */
type Body<L> = Takes<L> extends { body: infer B } ? [body: B] : [body?: Takes<L>['body']];

/**
 * The daemon's API, each call giving the data of its answer or failing with a `Refusal`. What comes from the cloud is read
 * by its schema, with `reads` of the command or `understood`.
 */
interface TypedDaemon {
  get<P extends PathOf<'GET'>>(
    path: Address<P>,
    query?: { [Name in keyof LineQuery<`GET ${P}`>]?: string },
  ): Promise<AnswerOf<`GET ${P}`>>;
  post<P extends PathOf<'POST'>>(
    path: Address<P>,
    ...body: Body<`POST ${P}`>
  ): Promise<AnswerOf<`POST ${P}`>>;
  put<P extends PathOf<'PUT'>>(path: Address<P>, ...body: Body<`PUT ${P}`>): Promise<AnswerOf<`PUT ${P}`>>;
  patch<P extends PathOf<'PATCH'>>(
    path: Address<P>,
    ...body: Body<`PATCH ${P}`>
  ): Promise<AnswerOf<`PATCH ${P}`>>;
  remove<P extends PathOf<'DELETE'>>(
    path: Address<P>,
    query?: { [Name in keyof LineQuery<`DELETE ${P}`>]?: string },
  ): Promise<AnswerOf<`DELETE ${P}`>>;
}

export type Daemon = TypedDaemon;

/** What a command works with: the daemon, and where and for whom the tool was started. */
export type Desk = Daemon & { place: CallerPlace };

/** What was given to a command, by the names in its usage and options. */
export class CommandInput {
  constructor(private readonly given: readonly (readonly [name: string, value: string])[]) {}

  /** The value of an argument or option; the last one when it was repeated. */
  text(name: string): string | undefined {
    return this.all(name).at(-1);
  }

  /** An argument that the usage marks as needed: parsing has made sure of it. */
  need(name: string): string {
    const value = this.text(name);
    if (value === undefined) throw misuse(`It needs ${name}.`);
    return value;
  }

  has(name: string): boolean {
    return this.all(name).length > 0;
  }

  all(name: string): string[] {
    return this.given.filter(([key]) => key === name).map(([, value]) => value);
  }

  /** Everything of the named options in the order it was written, for options that describe one another. */
  inOrder(...names: string[]): readonly (readonly [name: string, value: string])[] {
    return this.given.filter(([key]) => names.includes(key));
  }
}

/**
 * One command of the tool, as data: its words with its arguments, its options, what it asks of the daemon and
 * how the answer reads. An area adds its commands by adding rows.
 */
export interface Command {
  /** Such as `task show [id]`: the words, then `<needed>`, `[optional]` and, last, `<text...>` arguments. */
  usage: string;
  about: string;
  /** By their spelling: `--status <word>` takes a value, `--ref <path>...` may be repeated, `--pass` is a switch. */
  options?: Record<string, string>;
  /**
   * Who may use it inside an agent's run, of the roles that may use its first word: the manager, or whoever builds, which
   * leaves out the roles that only look and report.
   */
  only?: 'manager' | 'builder';
  /** It has somebody else do something, here or elsewhere: whoever may only plan has no use for it. */
  acts?: boolean;
  run(input: CommandInput, desk: Desk): Promise<unknown>;
  print(data: unknown): string;
  /** What `--json` says beside `ok`, where that is more than the data. */
  json?(data: unknown): Record<string, unknown>;
  /** 0 unless the answer itself is a bad one. */
  exitCode?(data: unknown): number;
}

/** Commands with a first word in common, and the guide that `brimlet help <name>` prints ahead of them. */
export interface Group {
  name: string;
  about: string;
  guide?: string;
  commands: Command[];
}

type Row<T, Answer> = Omit<Command, 'run' | 'print' | 'json' | 'exitCode'> & {
  run(input: CommandInput, desk: Desk): Promise<Answer>;
  print(data: T): string;
  exitCode?(data: T): number;
};

/** Ties the answer of a row to its printing. With `reads`, printing goes by that; `--json` hands on the answer as it came. */
export function command<T>(row: Row<T, unknown> & { reads: Schema<T> }): Command;
export function command<T>(row: Row<T, T>): Command;
export function command<T>({
  reads,
  print,
  exitCode,
  ...row
}: Row<T, unknown> & { reads?: Schema<T> }): Command {
  const read = (data: unknown) => (reads ? answerBy(reads, data) : (data as T));
  return {
    ...row,
    print: (data) => print(read(data)),
    exitCode: exitCode && ((data) => exitCode(read(data))),
  };
}

/** A failure in one sentence; its code decides how the tool exits. */
export class CommandRefusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly status?: number,
    readonly details?: unknown,
  ) {
    super(message);
  }
}

export const notUnderstood = () =>
  new CommandRefusal(
    'internal',
    'Brimlet sent an answer that this tool does not understand. Update the app.',
  );

/** An answer by its schema. */
export function answerBy<T>(schema: Schema<T>, answer: unknown): T {
  const record = readAs(schema, answer);
  if (record === undefined) throw notUnderstood();
  return record;
}

/** What only makes sense another way: a missing argument, an unknown word. */
export const misuse = (message: string) => new CommandRefusal('usage', message);
