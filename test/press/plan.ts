import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '@/scripts/tools/run.mjs';
import { ALIKE, FOOT, pageOf, type Sight } from './sight';

/** One step for all fields in sight: many a button wants them first. */
export const FILL = 'Fill in the fields';
/** Whoever presses on and on makes new things, which can be pressed again. */
const DEEPEST = 6;

/** A place in the app: an address, and what to press there, one after the other. */
export interface PressedPlace {
  address: string;
  way: string[];
}

/** What is left to press there, or a page to look at. */
interface Left extends PressedPlace {
  id: string;
  key: string | null;
}

/** All pages that have an address without anybody's ids in it. */
function plainPages(): string[] {
  const files = readdirSync(join(root, 'src/app'), { recursive: true, encoding: 'utf8' });
  return files
    .filter((file) => /(^|\/)page\.tsx$/.test(file) && !file.includes('['))
    .map((file) => `/${file.replace(/\/?page\.tsx$/, '')}`);
}

/** It leads to the same place wherever it stands. */
const LINK = /link “[^”]+”$/;
/** Parts with a name are the same on every page, and a form is wherever it stands. */
const PARTS = [/form “(?!.*form “).*/, /(article|log|region) “.*/];

/** By what a control is known; what stands around the page is the same on all. */
function idOf(page: string, key: string): string {
  if (LINK.test(key)) return LINK.exec(key)![0];
  if (!/^(main|Fill)/.test(key)) return key;
  for (const part of PARTS) if (part.test(key)) return part.exec(key)![0];
  return `${page} ${key}`;
}

/** What is left to press, and what came of the rest. Several apps work through it together. */
export class Plan {
  readonly faults = new Set<string>();
  /** How many presses there were. */
  pressed = 0;
  /** How many are at work, and may still find something. */
  busy = 0;
  readonly #end: number;
  readonly #known = new Set<string>();
  /** Pressed again after they had gone, or after what leads to them. Once is enough. */
  readonly #again = new Set<string>();
  /** In which dialogs and menus there is a control of that name. */
  readonly #floating = new Map<string, Set<string>>();
  #left: Left[] = [];

  /** What isn't pressed by the `end` stays, so that there is still time to tell what was found. */
  constructor(end: number, pages = plainPages()) {
    this.#end = end;
    for (const address of pages.reverse())
      this.#left.push({ address, way: [], id: pageOf(address), key: null });
  }

  /** Told at once: the whole takes many minutes. */
  report(fault: string): void {
    if (isFirst(this.faults, fault)) console.error(`${fault}\n`);
  }

  get left(): string[] {
    return this.#left.map(({ id }) => id);
  }

  /** Remembers what is seen for the first time. */
  add(place: PressedPlace, page: string, { controls, fields }: Sight): void {
    if (place.way.length >= DEEPEST) return;
    const unknown = (keys: Iterable<string>) =>
      [...keys].filter((key) => isFirst(this.#known, idOf(page, key)) && !this.#isAlike(key));
    const found = unknown(controls.keys()).reverse();
    if (unknown(fields.keys()).length > 0) found.push(FILL);
    this.#left.push(...found.map((key) => ({ ...place, id: idOf(page, key), key })));
  }

  /** A choice that two dialogs offer is the same in the third. What stands at the foot of one does its own work. */
  #isAlike(key: string): boolean {
    const [, place, own] = /^((?:dialog|menu) .*) › (.*)$/.exec(key) ?? [];
    if (!place || !own || place.includes(FOOT)) return false;
    const places = this.#floating.get(own) ?? new Set();
    this.#floating.set(own, places.add(place));
    return places.size > ALIKE;
  }

  /** It went as it was to be pressed. */
  putBack(one: Left): void {
    if (isFirst(this.#again, `gone ${one.id}`)) this.#left.unshift(one);
  }

  /** Something that is left, wherever it is. */
  next(): Left | undefined {
    return this.#take(() => true);
  }

  /** Something that is left of what is in sight, or what brings it there. */
  nextInSight(page: string, { controls }: Sight): Left | undefined {
    const isThere = ({ id, key }: Left) =>
      key !== null && (key === FILL || controls.has(key)) && id === idOf(page, key);
    return this.#take(isThere) ?? this.#opener(controls);
  }

  #take(isRight: (one: Left) => boolean): Left | undefined {
    const found = Date.now() < this.#end ? this.#left.findLast(isRight) : undefined;
    this.#left = this.#left.filter((each) => each !== found);
    return found;
  }

  #opener(controls: Sight['controls']): Left | undefined {
    if (Date.now() > this.#end) return undefined;
    for (const { address, way, id } of this.#left.toReversed()) {
      const key = way.at(-1);
      if (key && controls.has(key) && isFirst(this.#again, `hidden ${id}`))
        return { address, way: way.slice(0, -1), id: key, key };
    }
    return undefined;
  }
}

const isFirst = (known: Set<string>, id: string) => !known.has(id) && Boolean(known.add(id));
