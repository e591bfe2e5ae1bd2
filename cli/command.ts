import type { Input } from './arguments';
import type { Daemon } from './client';
import type { Place } from './place';

/** What a command works with: the daemon, and where and for whom the tool was started. */
export interface Desk extends Daemon {
  place: Place;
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
   * Who may use it inside an agent's run: the manager, or whoever builds, which leaves out the roles that only look and
   * report. People at a shell may use everything.
   */
  only?: 'manager' | 'builder';
  run(input: Input, desk: Desk): Promise<unknown>;
  print(data: unknown): string;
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

interface Row<T> extends Omit<Command, 'run' | 'print' | 'exitCode'> {
  run(input: Input, desk: Desk): Promise<T>;
  print(data: T): string;
  exitCode?(data: T): number;
}

/** Ties the answer of a row to its printing. */
export const command = <T>(row: Row<T>): Command => row as Command;

/** A failure in one sentence; its code decides how the tool exits. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly status?: number,
    readonly details?: unknown,
  ) {
    super(message);
  }
}

/** What only makes sense another way: a missing argument, an unknown word. */
export const misuse = (message: string) => new Refusal('usage', message);
