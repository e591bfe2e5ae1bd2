import { partsOf, type RouteMatch, router } from '@/common/router.pure';
import type { CloudCall } from './call';

type Answer = (call: CloudCall) => unknown;

export interface CloudRoute {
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
 * The routes of one family: method and path, and what answers. Every path answers with and without the leading
 * `/quarn`; one that differs between the two starts with `Q/` or `C/`.
 */
export type CloudRoutes = Record<string, Answer | CloudRoute>;

export type Match = RouteMatch<CloudRoute>;

const LINE = /^(\w+) ([QC]?)(.*)$/;

export function cloudRouter(families: CloudRoutes[]): (method: string, path: string) => Match | undefined {
  const lines = families.flatMap((family) => Object.entries(family));
  /** What answers at one of the two. */
  const finder = (side: 'Q' | 'C') =>
    router<CloudRoute>(
      lines.flatMap(([line, value]) => {
        const [, method, mark, path] = LINE.exec(line)!;
        const route = typeof value === 'function' ? { answer: value } : value;
        return !mark || mark === side ? [{ [`${method} ${path}`]: route }] : [];
      }),
    );
  const [quarn, core] = [finder('Q'), finder('C')];

  return (method, path) => {
    const parts = decoded(partsOf(path));
    if (!parts) return undefined;
    return parts[0] === 'quarn' ? quarn(method, parts.slice(1)) : core(method, parts);
  };
}

/** Nothing for a path with a "%" that means nothing. */
function decoded(parts: string[]): string[] | undefined {
  try {
    return parts.map(decodeURIComponent);
  } catch {
    return undefined;
  }
}
