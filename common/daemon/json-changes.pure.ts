import { isRecord } from './json.pure';

/** Whether two values say the same as JSON, whatever the order of their fields. */
export function isSameJson(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (Array.isArray(a) && Array.isArray(b))
    return a.length === b.length && a.every((entry, at) => isSameJson(entry, b[at]));
  if (!isRecord(a) || !isRecord(b)) return false;
  return [...new Set([...Object.keys(a), ...Object.keys(b)])].every((key) => isSameJson(a[key], b[key]));
}

interface Row {
  id: string;
}

const areRows = (list: unknown): list is Row[] =>
  Array.isArray(list) && list.every((row) => isRecord(row) && typeof row.id === 'string');

/** The arguments of a program: as a whole they mean something, in their order. */
const SEQUENCES: ReadonlySet<string> = new Set(['args', 'extraArgs']);

const areWords = (list: unknown): list is string[] =>
  Array.isArray(list) && list.every((word) => typeof word === 'string');

/**
 * `now`, with what somebody changed between `before` and `mine`. Records are joined field by field, lists of records by
 * their ids and lists of words by what was added and taken away; whatever else both have changed is mine.
 */
export function withChanges<T>(now: T, before: T, mine: T): T {
  if (isSameJson(before, mine)) return now;
  if (isSameJson(before, now)) return mine;
  if (isRecord(now) && isRecord(before) && isRecord(mine)) {
    const keys = new Set([...Object.keys(now), ...Object.keys(mine)]);
    const joined = [...keys].map((key) => [
      key,
      SEQUENCES.has(key) && !isSameJson(before[key], mine[key])
        ? mine[key]
        : withChanges(now[key], before[key], mine[key]),
    ]);
    return Object.fromEntries(joined.filter(([, value]) => value !== undefined)) as T;
  }
  if (areWords(now) && areWords(before ?? []) && areWords(mine)) {
    const was = new Set<unknown>(Array.isArray(before) ? before : []);
    const kept = now.filter((word) => mine.includes(word) || !was.has(word));
    return [...kept, ...mine.filter((word) => !was.has(word) && !now.includes(word))] as T;
  }
  if (areRows(now) && areRows(before) && areRows(mine)) return joinRows(now, before, mine) as T;
  return mine;
}

function joinRows(now: Row[], before: Row[], mine: Row[]): Row[] {
  const byId = (rows: Row[]) => new Map(rows.map((row) => [row.id, row]));
  const [there, was, is] = [byId(now), byId(before), byId(mine)];
  const kept = now.flatMap((row) => {
    const [old, changed] = [was.get(row.id), is.get(row.id)];
    // Taken away by me, or added by somebody else meanwhile.
    if (!changed) return old ? [] : [row];
    return [old ? withChanges(row, old, changed) : changed];
  });
  const added = mine.filter((row) => !there.has(row.id) && !isSameJson(was.get(row.id), row));
  const joined = [...kept, ...added];
  if (isSameJson([...was.keys()], [...is.keys()])) return joined;
  // Rows that I added or moved stand where I put them.
  const places = new Map(mine.map(({ id }, at) => [id, at]));
  const placeOf = ({ id }: Row) => places.get(id) ?? mine.length;
  return joined.sort((a, b) => placeOf(a) - placeOf(b));
}
