import type { Call } from './call';

type Answer = (call: Call) => unknown;

export interface Route {
  answer: Answer;
  /** Needs no token. */
  open?: boolean;
  /** What the body is: JSON unless named; `stream` leaves it to the route. */
  takes?: 'json' | 'bytes' | 'stream';
  /** The most bytes of a body. */
  limit?: number;
  /** What is sent here may hold secrets: it stays out of the log of requests. */
  confidential?: boolean;
  /** Refuses pages of other sites, where no token stands between them and the records. */
  ownPages?: boolean;
  /** Refusals are plain text, because this caller shows the body as it comes. */
  plainRefusals?: boolean;
}

/**
 * The routes of one family: method and path, and what answers. `:name` takes one segment, `*` at the end the
 * rest of the path. Every path answers
 * with and without the leading `/quarn`; one that differs between the two starts with `Q/` or `C/`.
 */
export type Routes = Record<string, Answer | Route>;

interface Entry extends Route {
  method: string;
  via?: 'Q' | 'C';
  segments: string[];
}

export interface Match {
  route: Route;
  params: Record<string, string>;
}

function entry(key: string, value: Answer | Route): Entry {
  const [method, path] = key.split(' ');
  const [mark, ...segments] = path!.split('/');
  const route = typeof value === 'function' ? { answer: value } : value;
  return { ...route, method: method!, segments, ...(mark && { via: mark as 'Q' | 'C' }) };
}

/** Names before wildcards, segment by segment. */
function byPrecision(a: Entry, b: Entry): number {
  for (const [at, segment] of a.segments.entries()) {
    const difference = Number(segment.startsWith(':')) - Number(b.segments[at]?.startsWith(':') ?? false);
    if (difference !== 0) return difference;
  }
  return 0;
}

function decode(segment: string): string | null {
  try {
    return decodeURIComponent(segment);
  } catch {
    return null;
  }
}

function paramsOf(entry: Entry, segments: string[]): Record<string, string> | null {
  const params: Record<string, string> = {};
  for (const [at, expected] of entry.segments.entries()) {
    if (expected === '*') {
      const rest = segments.slice(at).map(decode);
      return rest.length > 0 && !rest.includes(null) ? { ...params, rest: rest.join('/') } : null;
    }
    if (at >= segments.length) return null;
    const value = decode(segments[at]!);
    if (value === null) return null;
    if (expected.startsWith(':')) params[expected.slice(1)] = value;
    else if (expected !== value) return null;
  }
  return params;
}

export function router(families: Routes[]): (method: string, path: string) => Match | null {
  const table = new Map<string, Entry[]>();
  const open = 'any';
  const slot = (method: string, length: number | typeof open) => `${method} ${length}`;
  for (const family of families)
    for (const [key, value] of Object.entries(family)) {
      const made = entry(key, value);
      const name = slot(made.method, made.segments.at(-1) === '*' ? open : made.segments.length);
      table.set(name, [...(table.get(name) ?? []), made]);
    }
  for (const entries of table.values()) entries.sort(byPrecision);

  return (method, path) => {
    const all = path.split('/').filter(Boolean);
    const via = all[0] === 'quarn' ? 'Q' : 'C';
    const segments = via === 'Q' ? all.slice(1) : all;
    const exact = table.get(slot(method, segments.length)) ?? [];
    for (const candidate of [...exact, ...(table.get(slot(method, open)) ?? [])]) {
      if (candidate.via && candidate.via !== via) continue;
      const params = paramsOf(candidate, segments);
      if (params) return { route: candidate, params };
    }
    return null;
  };
}
