import type { Change, Subject } from '@/common/daemon/kinds';
import { partsOf, router } from '@/common/router.pure';
import { DAEMON_LINES, type ShownKind } from '.';
import type { Line } from './line';

const find = router<Pick<Line<ShownKind>, 'shows' | 'changes'>>([DAEMON_LINES]);

/** The line that a request comes under, and the ids in its address by their names there. */
function lineOf(method: string, address: string, query: Record<string, unknown> = {}) {
  const [path = '', search] = address.split('?', 2);
  const asked = { ...Object.fromEntries(new URLSearchParams(search)), ...query };
  const parts = partsOf(path).map(decoded);
  const found = find(method.toUpperCase(), parts[0] === 'v1' ? parts.slice(1) : parts);
  if (!found) return undefined;
  const projectId = asked.projectId ?? asked.project;
  const of = { ...(typeof projectId === 'string' && { projectId }), ...found.params };
  return { ...found.route, of };
}

function decoded(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}

/** What the answer to a question tells of; nothing where nobody tells that it has changed. */
export function shownBy(
  address: string,
  { method = 'GET', query }: { method?: string; query?: Record<string, unknown> } = {},
): Subject<ShownKind> | undefined {
  const line = lineOf(method, address, query);
  return line?.shows && { kind: line.shows, of: line.of };
}

/** What a request has changed. */
export function changedBy(method: string, address: string): Change[] {
  const line = lineOf(method, address);
  return (line?.changes ?? []).map((kind) => ({ kind, of: line?.of }));
}
