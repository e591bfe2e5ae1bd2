import { recordOf } from '@/common/daemon/json.pure';
import { otherSpelling } from '@/common/records/schema';
import { DAEMON_LINES } from '.';
import type { Line } from './line';
import type { Named, RecordKind } from './named';
import { NAMED_IN_PATHS } from './named-in-paths';

const LINES: Readonly<Record<string, Pick<Line, 'named'> | undefined>> = DAEMON_LINES;
const IN_PATHS: Named = NAMED_IN_PATHS;

export interface NamedRecord {
  kind: RecordKind;
  id: string;
}

interface Sent {
  /** The ids in the path, by their names in the line. */
  params: Readonly<Record<string, string>>;
  query: URLSearchParams;
  body?: unknown;
}

/** The records that a request of this line names, in its path, its query and its body. */
export function recordsNamed(line: string, { params, query, body }: Sent): NamedRecord[] {
  const found = new Map<string, NamedRecord>();
  const add = (kind: RecordKind | null | undefined, value: unknown) => {
    const id = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
    if (kind && id) found.set(`${kind} ${id}`, { kind, id });
  };
  for (const [address, name] of addressesIn(line)) add(IN_PATHS[address], params[name]);
  for (const [field, kind] of Object.entries(LINES[line]?.named ?? {})) {
    const asked = [field, otherSpelling(field)].flatMap((name) => query.getAll(name));
    // In an address, this is how nothing is written.
    for (const id of asked) if (id !== 'null') add(kind, id);
    for (const id of valuesAt(body, field.split('.'))) add(kind, id);
  }
  return [...found.values()];
}

/** The beginnings of a line's path that end with a name, with that name: `/apps/:appId` and `appId`. */
function addressesIn(line: string): [address: string, name: string][] {
  const path = line.slice(line.indexOf(' ') + 1);
  return [...path.matchAll(/:(\w+)/g)].map(({ 0: part, 1: name = '', index }) => [
    path.slice(0, index + part.length),
    name,
  ]);
}

/** All that stands at a place, whichever way it is spelt there, and in lists, too. */
function valuesAt(value: unknown, way: readonly string[]): unknown[] {
  if (Array.isArray(value)) return value.flatMap((entry) => valuesAt(entry, way));
  const [name, ...rest] = way;
  if (name === undefined) return [value];
  const fields = recordOf(value);
  return [name, otherSpelling(name)].flatMap((each) =>
    Object.hasOwn(fields, each) ? valuesAt(fields[each], rest) : [],
  );
}
