/*
 * Builds a complete command out of the short description of a list. Its run step reads the limit
 * and offset, passes them on as text to the described run, and brings either form of answer into
 * one shape. Printing and JSON both start from that shape; only printing adds the hint about
 * further rows.
 */
import { AnyRow, either, listOf, number, record, type Schema, shaped } from '@/common/records/schema';
import { answerBy, type Command, type CommandInput, type Desk, misuse } from './command';
import { lines } from './print';

/** As much of a list as was asked for. */
interface Part {
  rows: Record<string, unknown>[];
  /** How many there are in all; null where the cloud doesn't say. */
  total: number | null;
  limit: number;
  offset: number;
}

interface ListOf<T> {
  usage: string;
  about: string;
  options: Record<string, string>;
  reads: Schema<T>;
  /** How many are shown unless somebody says. */
  limit: number;
  run(
    input: CommandInput,
    desk: Desk,
    part: { limit: string; offset?: string; withTotal: '1' },
  ): Promise<unknown>;
  print(rows: T[]): string;
}

/**
 * A bare array counts as rows with an unknown total; an object must bring its items together with
 * a total.
 */
const Answer: Schema<Pick<Part, 'rows' | 'total'>> = either(
  shaped(listOf(AnyRow), (rows) => ({ rows, total: null as number | null })),
  shaped(record({ items: listOf(AnyRow), total: number() }), ({ items, total }) => ({ rows: items, total })),
);

/** A command that lists what can be too much for one answer. It says when there is more, and how to see that. */
export function listing<T>({ reads, limit: usual, options, run, print, ...row }: ListOf<T>): Command {
  return {
    ...row,
    options: {
      ...options,
      '--limit <number>': `how many, ${usual} unless named`,
      '--offset <number>': 'how many to leave out from the top',
    },
    run: async (input, desk): Promise<Part> => {
      // A 0 that somebody named stays 0, because ?? gives way only to a missing value.
      const [limit, offset] = [wholeNumber(input, 'limit') ?? usual, wholeNumber(input, 'offset') ?? 0];
      const window = { limit: String(limit), offset: offset ? String(offset) : undefined };
      return {
        ...answerBy(Answer, await run(input, desk, { ...window, withTotal: '1' })),
        limit,
        offset,
      };
    },
    print: (data) => {
      const part = data as Part;
      // The rows are held against their schema only here; the JSON form passes them on as they
      // were fetched.
      return lines(print(answerBy(listOf(reads), part.rows)), moreThan(part, row.usage));
    },
    json: (data) => {
      const { rows, total } = data as Part;
      return { data: rows, ...(total !== null && { total }) };
    },
  };
}

function wholeNumber(input: CommandInput, name: string): number | undefined {
  const text = input.text(name);
  // One to nine digits: an empty value, a sign or a fraction is refused.
  if (text !== undefined && !/^\d{1,9}$/.test(text)) throw misuse(`--${name} takes a whole number.`);
  return text === undefined ? undefined : Number(text);
}

function moreThan({ rows, total, limit, offset }: Part, usage: string): string | undefined {
  const end = offset + rows.length;
  // Without a total, a full window counts as more: 50 rows at a limit of 50 say so even if they
  // were the last. With offset 50, 50 rows and a total of 120, end is 100, and the hint says 51 to
  // 100 of 120.
  const isMore = total === null ? rows.length >= limit : end < total;
  if (!isMore || rows.length === 0) return undefined;
  const which = `These are ${offset + 1} to ${end}${total === null ? '' : ` of ${total}`}.`;
  return `\n${which} There are more: \`brimlet ${usage} --offset ${end}\` goes on from here.`;
}
