/*
 * Checks that an edit made on an older state of a page reaches the element it was meant for, or is
 * refused. The first test keeps a tree of parts as the truth, changes it at random, and compares
 * what applyEdits returns with that tree written out anew. Ids are carried from one state to the
 * next by sameElements, which the second test tries alone on small pages with known answers.
 */
import { expect, test } from 'vitest';
import type { DesignEdit } from '@/common/design/frame-messages';
import { sameElements } from '@/common/design/page-outline.pure';
import { applyEdits, outlineOf } from './design-edits.pure';

/** What the test knows of an element and the page doesn't say. */
interface Part {
  secret: number;
  tag: string;
  attrs: string;
  text: string;
  style?: string;
  parts: Part[];
}

/** The same numbers for the same seed. */
function dice(seed: number) {
  let state = seed;
  return (sides: number) => {
    // Wraps at 32 bits, and >>> 0 drops the sign, so a roll lies between 0 and sides - 1. Seed 1
    // gives state 1015568748, about 0.236 of the range: roll(4) is 0.
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    return Math.floor((state / 2 ** 32) * sides);
  };
}

/**
 * Nothing is escaped, so words and attributes must hold no markup.
 */
const write = ({ tag, attrs, text, style, parts }: Part): string =>
  `<${tag}${attrs}${style ? ` style="${style}"` : ''}>${text}${parts.map(write).join('')}</${tag}>`;
const pageOf = (body: Part) => `<!doctype html><html><head><title>Shop</title></head>${write(body)}</html>`;

/**
 * Parents come first; the body's second child is '1.1'. In the spread a deeper parent overrides
 * the outer one, so a part comes with its direct parent.
 */
function* allIn(part: Part, id = '1'): Generator<{ part: Part; id: string; parent?: Part }> {
  yield { part, id };
  for (const [i, child] of part.parts.entries())
    for (const one of allIn(child, `${id}.${i}`)) yield { parent: part, ...one };
}

test.each(Array.from({ length: 20 }, (_, i) => i + 1))(
  'changes made while a program writes the same page land where they were meant, or are refused (%i)',
  (seed) => {
    const roll = dice(seed);
    let secrets = 0;
    const part = (tag: string, text: string, parts: Part[] = [], attrs = ''): Part => ({
      secret: secrets++,
      tag,
      attrs,
      text,
      parts,
    });
    const words = () => (roll(4) === 0 ? 'Milk' : `Word ${secrets}`);
    const section = () =>
      part(
        'section',
        '',
        Array.from({ length: 1 + roll(3) }, () => part('p', words())),
        roll(2) ? ' class="card"' : '',
      );
    const body = part('body', '', [part('h1', 'Weekly'), ...Array.from({ length: 6 }, section)]);

    const program = () => {
      const all = [...allIn(body)].slice(1);
      const { part: one, parent } = all[roll(all.length)]!;
      const home = parent!.parts;
      const place = home.indexOf(one);
      // A section, having no text to change, and a page of eight elements or fewer, which loses
      // none, fall through to the move.
      const act = roll(4);
      if (act === 0) home.splice(place, 0, one.tag === 'p' ? part('p', words()) : section());
      else if (act === 1 && one.text) one.text = `New words ${secrets++}`;
      else if (act === 2 && all.length > 8) home.splice(place, 1);
      else {
        const before = pageOf(body);
        // The inner splice runs first, so this place counts in the list without the moved part.
        const to = roll(home.length);
        home.splice(to, 0, ...home.splice(place, 1));
        // Two alike that change places are nothing that anybody could see.
        if (pageOf(body) === before) home.splice(place, 0, ...home.splice(to, 1));
      }
    };

    let landed = 0;
    for (let round = 0; round < 50; round++) {
      // The owner chooses on a page that is loaded anew once, and saves on one that has been written since.
      const shown = pageOf(body);
      const all = [...allIn(body)];
      const chosen = all[roll(all.length)]!;
      for (let i = roll(3); i > 0; i--) program();
      const loaded = pageOf(body);
      const nodeId = sameElements(outlineOf(shown), outlineOf(loaded)).get(chosen.id);
      if (nodeId === undefined) continue;
      for (let i = roll(3); i > 0; i--) program();

      const now = pageOf(body);
      const style = `order: ${round}`;
      const edit: DesignEdit = { nodeId, tag: chosen.part.tag, originalText: null, style };
      const { html, applied, refused, shown: left } = applyEdits(now, [edit], outlineOf(loaded));
      expect(applied + refused.length).toBe(1);
      if (refused.length > 0) {
        expect(html).toBe(now);
        continue;
      }
      landed++;
      // If program has removed the chosen part, this styles something outside the tree: pageOf
      // lacks the style, and an edit applied elsewhere fails the comparison.
      chosen.part.style = style;
      expect(html).toBe(pageOf(body));
      // It is still known on the board, whose page doesn't show yet what else was written.
      expect(sameElements(left!, outlineOf(html)).get(nodeId)).toBeDefined();
    }
    // Otherwise refusing everything would pass: at least 26 of 50 rounds must land.
    expect(landed).toBeGreaterThan(25);
  },
);

// Rows map ids before to ids after; undefined means the element must not be matched. In the first,
// a new section on top moves the Contact paragraph from '1.1.0' to '1.2.0'.
test.each<[string, string, string, Record<string, string | undefined>]>([
  [
    'a section above those that have no words of their own',
    '<section><p>Prices</p></section><section><p>Contact</p></section>',
    '<section><p>News</p></section><section><p>Prices</p></section><section><p>Contact</p></section>',
    { '1.0': '1.1', '1.1.0': '1.2.0' },
  ],
  [
    'one more of several alike',
    '<ul><li>Milk</li><li>Milk</li><li>Tea</li></ul>',
    '<ul><li>Milk</li><li>Milk</li><li>Milk</li><li>Tea</li></ul>',
    { '1.0': '1.0', '1.0.0': undefined, '1.0.1': undefined, '1.0.2': '1.0.3' },
  ],
  [
    'other words elsewhere',
    '<ul><li>Milk</li><li>Milk</li></ul><p>Old</p>',
    '<ul><li>Milk</li><li>Milk</li></ul><p>New</p>',
    { '1.0.0': '1.0.0', '1.0.1': '1.0.1', '1.1': undefined },
  ],
  [
    'other words within',
    '<div><h2>One</h2><p>Old</p></div><div><h2>Two</h2></div>',
    '<div><h2>One</h2><p>New</p></div><div><h2>Two</h2></div>',
    { '1.0': '1.0', '1.0.1': undefined },
  ],
])('elements are known again after %s', (_, before, after, places) => {
  const found = sameElements(outlineOf(before), outlineOf(after));
  expect(Object.fromEntries(Object.keys(places).map((id) => [id, found.get(id)]))).toEqual(places);
});
