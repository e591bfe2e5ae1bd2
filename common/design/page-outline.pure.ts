/**
 * What a page's file consisted of when it was shown. Others write the same file, and then an element has another address;
 * by the outlines from before and after, it is found again by what it is and what stands around it.
 *
 * Each element is a line, in the order of the file: how deep it stands, its tag, and digests of its attributes and of its
 * own text, "-" where it has none.
 */
export type PageOutline = readonly string[];

const LINE = /^\d{1,4} \S{1,60} [a-z\d-]{1,20} [a-z\d-]{1,20}$/;
const MOST_LINES = 20_000;

/** From a page or a request, which may say anything. Where a line is wrong, the addresses behind it would be, too. */
export function readOutline(value: unknown): PageOutline {
  if (!Array.isArray(value) || value.length > MOST_LINES) return [];
  return value.every((line) => typeof line === 'string' && LINE.test(line)) ? value : [];
}

interface Item {
  /** Its address. */
  id: string;
  parent?: Item;
  place: number;
  children: Item[];
  /** Its tag, attributes and text. */
  own: string;
  hasText: boolean;
  /** The same with all that is in it, by a number that stands for it in both pages. */
  whole: number;
}

function itemsOf(outline: PageOutline, wholes: Map<string, number>): Item[] {
  const items: Item[] = [];
  const above: Item[] = [];
  for (const line of outline) {
    const [depth = '0', ...own] = line.split(' ');
    above.length = Math.min(Number(depth), above.length);
    const parent = above.at(-1);
    const place = parent?.children.length ?? 0;
    const id = parent?.id ? `${parent.id}.${place}` : parent ? String(place) : '';
    const item = { id, parent, place, children: [], own: own.join(' '), hasText: own[2] !== '-', whole: 0 };
    parent?.children.push(item);
    above.push(item);
    items.push(item);
  }
  for (const item of items.toReversed()) {
    const all = `${item.own}(${item.children.map(({ whole }) => whole).join()})`;
    if (!wholes.has(all)) wholes.set(all, wholes.size);
    item.whole = wholes.get(all)!;
  }
  return items;
}

/** The outline with what its elements say by now, for those that `places` names. Where they stand there changes nothing. */
export function withNews(
  shown: PageOutline,
  now: PageOutline,
  places: ReadonlyMap<string, string>,
): PageOutline {
  const said = new Map(itemsOf(now, new Map()).map(({ id, own }) => [id, own]));
  return itemsOf(shown, new Map()).map(({ id, own }, i) => {
    const [depth] = shown[i]!.split(' ', 1);
    return `${depth} ${said.get(places.get(id) ?? 'none') ?? own}`;
  });
}

function countBy<K>(items: readonly Item[], keyOf: (item: Item) => K): (key: K) => number {
  const counts = new Map<K, number>();
  for (const item of items) counts.set(keyOf(item), (counts.get(keyOf(item)) ?? 0) + 1);
  return (key) => counts.get(key) ?? 0;
}

/**
 * Where the elements of a page stand after its file was written, by the addresses that they had. Only those that surely are the same are in it: a change
 * that is lost can be made again, one in another element does harm.
 */
export function sameElements(before: PageOutline, after: PageOutline): ReadonlyMap<string, string> {
  const wholes = new Map<string, number>();
  const [old, now] = [itemsOf(before, wholes), itemsOf(after, wholes)];
  const pairs = new Map<Item, Item>();
  const taken = new Set<Item>();
  const pair = (one: Item, other: Item) => {
    if (pairs.has(one) || taken.has(other)) return;
    pairs.set(one, other);
    taken.add(other);
    if (one.whole !== other.whole) return;
    for (const [i, child] of one.children.entries()) pair(child, other.children[i]!);
  };

  // Every page has these once.
  const frame = ({ id }: Item) => !id.includes('.');
  for (const one of old.filter(frame)) {
    const other = now.find((item) => frame(item) && item.own.split(' ')[0] === one.own.split(' ')[0]);
    if (other && (one.id === '') === (other.id === '')) pair(one, other);
  }

  // What says something that is said only once, wherever it stands now.
  const [oldWholes, newWholes] = [old, now].map((items) => countBy(items, ({ whole }) => whole));
  const [oldOwns, newOwns] = [old, now].map((items) => countBy(items, ({ own }) => own));
  const isOnce = ({ own }: Item) => oldOwns!(own) === 1 && newOwns!(own) === 1;
  const telling = new Set<Item>();
  for (const item of old.toReversed())
    if (item.hasText || isOnce(item) || item.children.some((child) => telling.has(child))) telling.add(item);
  const byWhole = new Map(now.map((item) => [item.whole, item]));
  for (const one of old)
    if (telling.has(one) && oldWholes!(one.whole) === 1 && newWholes!(one.whole) === 1)
      pair(one, byWhole.get(one.whole)!);

  // What changed within, by what is still in it; and one of several alike, by its neighbours on both sides.
  const byOwn = new Map(now.map((item) => [item.own, item]));
  const holdsTheSame = (one: Item, other: Item) =>
    one.whole === other.whole || one.children.some((child) => pairs.get(child)?.parent === other);
  const betweenTheSame = (one: Item): Item | undefined => {
    const [left, right] = [-1, 1].map((by) => one.parent?.children[one.place + by]);
    const parent = one.parent && pairs.get(one.parent);
    const other = left ? next(pairs.get(left), 1) : parent?.children[0];
    if (!parent || other?.parent !== parent) return undefined;
    return next(other, 1) === (right && pairs.get(right)) && (!right || pairs.has(right)) ? other : undefined;
  };
  for (let found = -1; found !== pairs.size; ) {
    found = pairs.size;
    for (const one of old) {
      if (pairs.has(one)) continue;
      const other = isOnce(one) ? byOwn.get(one.own) : betweenTheSame(one);
      if (other?.own === one.own && holdsTheSame(one, other)) pair(one, other);
    }
  }
  return new Map([...pairs].map(([one, other]) => [one.id, other.id]));
}

const next = (item: Item | undefined, by: number) => item?.parent?.children[item.place + by];
