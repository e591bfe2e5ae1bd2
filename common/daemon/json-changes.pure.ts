import { commonPlaces } from '@/common/text/common-places.pure';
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

const areRecords = (list: unknown): list is object[] => Array.isArray(list) && list.every(isRecord);

const areRows = (list: readonly object[]): list is Row[] =>
  list.every((row) => 'id' in row && typeof row.id === 'string');

/** The arguments of a program: as a whole they mean something, in their order. */
const SEQUENCES: ReadonlySet<string> = new Set(['args', 'extraArgs']);

const areWords = (list: unknown): list is string[] =>
  Array.isArray(list) && list.every((word) => typeof word === 'string');

/**
 * `now`, with what somebody changed between `before` and `mine`. Records are joined field by field, lists of records by
 * their ids or places and lists of words by what was added and taken away; whatever else both have changed is mine.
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
  const was = before ?? [];
  if (!areRecords(now) || !areRecords(was) || !areRecords(mine)) return mine;
  if (areRows(now) && areRows(was) && areRows(mine)) return joinRows(now, was, mine) as T;
  const joined = joinRows(toRows(now, was), toRows(was, was), toRows(mine, was));
  return joined.map(({ entry }) => entry) as T;
}

/**
 * Entries without ids are told by their neighbours: between two that stayed, as many as before are the same ones,
 * changed. All others are new.
 */
function toRows(list: readonly object[], before: readonly object[]): (Row & { entry: object })[] {
  const texts = list.map(textOf);
  const rows = list.map((entry, at) => ({ id: `new ${texts[at]}`, entry }));
  let [from, start] = [0, 0];
  for (const [was, is] of [
    ...commonPlaces(before.map(textOf), texts),
    [before.length, list.length] as const,
  ]) {
    const first = was - from === is - start ? start : is;
    for (const [at, row] of rows.slice(first, is + 1).entries()) row.id = `${was - is + first + at}`;
    [from, start] = [was + 1, is + 1];
  }
  return rows;
}

/** The same for all that say the same. */
const textOf = (entry: object) =>
  JSON.stringify(entry, (_, value: unknown) =>
    isRecord(value) ? Object.fromEntries(Object.entries(value).sort()) : value,
  );

function joinRows<R extends Row>(now: R[], before: R[], mine: R[]): R[] {
  const byId = (rows: R[]) => new Map(rows.map((row) => [row.id, row]));
  const [there, was, is] = [byId(now), byId(before), byId(mine)];
  const kept = now.flatMap((row) => {
    const [old, changed] = [was.get(row.id), is.get(row.id)];
    // Taken away by me, or added by somebody else meanwhile.
    if (!changed) return old ? [] : [row];
    return [old ? withChanges(row, old, changed) : changed];
  });
  const added = mine.filter((row) => !there.has(row.id) && !isSameJson(was.get(row.id), row));
  if (added.length === 0 && isSameJson([...was.keys()], [...is.keys()])) return kept;
  // Rows that I added or moved stand where I put them, those of others behind the one that they followed.
  const places = new Map(mine.map(({ id }, at) => [id, at]));
  let place = -1;
  const placed = [...kept, ...added].map((row) => {
    place = places.get(row.id) ?? place;
    return { row, place };
  });
  return placed.sort((a, b) => a.place - b.place).map(({ row }) => row);
}
