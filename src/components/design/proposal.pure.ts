/*
 * Turns the recorded files of a proposal into screens, checks the JSON that describes them and
 * works out where the boxes and arrows of the flow go. `proposalOf` comes first: its result is
 * what `mockupOf` searches for a file that the layout names. The guards are put together from
 * small tests that take a value and answer yes or no, so one wrong field deep inside fails the
 * whole document. `flowLayout` gives each node a place, and `detours` needs those same places
 * because it reads the columns back from them. Nothing is kept between calls.
 */
import { isRecord } from '@/common/daemon/json.pure';
import { extensionOf } from '@/common/files/extensions.pure';
import { toSlashes } from '@/common/files/path-text.pure';
import type { ConversationArtifact } from '@/common/records/conversation';

/**
 * What a designer proposes before any code is written, as files in a folder called `proposal`: `flow.json` says what leads
 * where, `canvas.json` where the screens stand, and every screen has a drawing, a picture or both, with
 * `<screen>.screen.json` about it.
 */

const IN_PROPOSAL = /(?:^|\/)proposal\/([^/]+)$/;
const FLOW_FILE = 'flow.json';
const CANVAS_FILE = 'canvas.json';
const DOC_ENDING = /\.screen\.json$/i;
const PICTURES: ReadonlySet<string> = new Set(['png', 'jpg', 'jpeg', 'webp', 'gif', 'svg']);

type Row = ConversationArtifact;

/**
 * One screen, gathered by `stem`, which is the whole path without its ending and not just the
 * name. `others` holds files that are no known part, and also a second file for a part that is
 * already taken.
 */
export interface ProposalScreen {
  stem: string;
  drawing: Row | null;
  shot: Row | null;
  doc: Row | null;
  others: Row[];
}

export interface Proposal {
  flow: Row | null;
  canvas: Row | null;
  mockups: Row[];
  screens: ProposalScreen[];
}

/**
 * With one kind of slash, paths from any system can be compared and matched. A row without a path
 * gives an empty text, which lies in no proposal.
 */
const pathOf = ({ local_path }: Row) => toSlashes(local_path ?? '');
/**
 * The name of a file directly in a `proposal` folder, else an empty text. So
 * `proposal/old/home.html` doesn't count.
 */
const nameOf = (row: Row) => IN_PROPOSAL.exec(pathOf(row))?.[1] ?? '';

/** The proposal among everything that a conversation made; the newest of what was recorded twice. */
export function proposalOf(artifacts: readonly Row[]): Proposal {
  const newest = new Map<string, Row>();
  for (const row of artifacts) {
    if (!nameOf(row)) continue;
    const known = newest.get(pathOf(row));
    // Times are compared as text, so they have to be written in a form that sorts by time. At
    // equal times the first row stays. A newer row takes over the older one's position in the map,
    // which keeps the order of the files.
    if (!known || (row.created_at ?? '') > (known.created_at ?? '')) newest.set(pathOf(row), row);
  }
  const rows = [...newest.values()];
  const flow = rows.find((row) => nameOf(row) === FLOW_FILE) ?? null;
  const canvas = rows.find((row) => nameOf(row) === CANVAS_FILE) ?? null;
  // Compared by row, not by name: if there are several proposal folders, the flow or layout of a
  // further one stays in this list.
  const mockups = rows.filter((row) => row !== flow && row !== canvas);
  const screens = new Map<string, ProposalScreen>();
  for (const row of mockups) {
    const stem = stemOf(pathOf(row));
    const screen = screens.get(stem) ?? { stem, drawing: null, shot: null, doc: null, others: [] };
    screens.set(stem, screen);
    const part = partOf(nameOf(row));
    // The first file of a kind gets the part. With `home.png` before `home.jpg`, the second goes
    // to `others`.
    if (part && !screen[part]) screen[part] = row;
    else screen.others.push(row);
  }
  // A stem with nothing but other files, such as a lone `a.txt`, is no screen. Its row can still
  // be found in `mockups`.
  const shown = [...screens.values()].filter(({ drawing, shot, doc }) => drawing ?? shot ?? doc);
  return { flow, canvas, mockups, screens: shown };
}

function partOf(name: string): 'doc' | 'drawing' | 'shot' | null {
  // Has to come before the look at the extension, which would see only plain JSON here.
  if (DOC_ENDING.test(name)) return 'doc';
  const extension = extensionOf(name);
  if (/^html?$/.test(extension)) return 'drawing';
  return PICTURES.has(extension) ? 'shot' : null;
}

/** What the files of one screen have in common. */
function stemOf(path: string): string {
  // The double ending goes as a whole, so that `home.screen.json` shares the stem of `home.html`.
  // Cut at the last dot, it would be `home.screen` and a screen of its own.
  if (DOC_ENDING.test(path)) return path.replace(DOC_ENDING, '');
  const dot = path.lastIndexOf('.');
  // The dot must stand after the last slash. In `my.app/proposal/readme` the only dot belongs to a
  // folder, so the path stays whole.
  return dot > 0 && dot > Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) ? path.slice(0, dot) : path;
}

/** The row of a file that the layout names. */
export function mockupOf({ canvas, mockups }: Proposal, file: string): Row | undefined {
  // The layout names files relative to itself: `C:/shop/proposal/canvas.json` without its last 11
  // characters leaves `C:/shop/proposal/`. Without a layout, `file` has to be the whole path.
  const folder = canvas ? pathOf(canvas).slice(0, -CANVAS_FILE.length) : '';
  return mockups.find((row) => pathOf(row) === folder + file);
}

// Reading

export interface ProposalFlow {
  nodes: { id: string; label: string; kind?: string }[];
  edges: { source: string; target: string; label?: string }[];
}

export interface ProposalCanvas {
  items: { id: string; file: string; x: number; y: number; width: number; height: number }[];
  notes?: { id: string; x: number; y: number; text: string }[];
}

const isText = (value: unknown): value is string => typeof value === 'string';
/**
 * JSON can hold a number too large to represent, such as 1e999, which is read as Infinity and
 * would break any position worked out from it.
 */
const isNumber = (value: unknown) => typeof value === 'number' && Number.isFinite(value);
/**
 * A field may be missing, but null is not the same as missing and goes to the test.
 */
const maybe = (test: (value: unknown) => boolean) => (value: unknown) => value === undefined || test(value);
type Rules = Record<string, (value: unknown) => boolean>;
/**
 * Tests just the fields that have a rule; additional ones don't make a value fail.
 */
const shaped = (rules: Rules) => (value: unknown) =>
  isRecord(value) && Object.entries(rules).every(([name, test]) => test(value[name]));
const listOf = (test: (value: unknown) => boolean) => (value: unknown) =>
  Array.isArray(value) && value.every(test);

const flowRules = shaped({
  nodes: listOf(shaped({ id: isText, label: isText, kind: maybe(isText) })),
  edges: listOf(shaped({ source: isText, target: isText, label: maybe(isText) })),
});
const place = { id: isText, x: isNumber, y: isNumber };
const canvasRules = shaped({
  items: listOf(shaped({ ...place, file: isText, width: isNumber, height: isNumber })),
  notes: maybe(listOf(shaped({ ...place, text: isText }))),
});

export const isProposalFlow = (value: unknown): value is ProposalFlow => flowRules(value);
export const isProposalCanvas = (value: unknown): value is ProposalCanvas => canvasRules(value);

export interface ProposalScreenDoc {
  version: number;
  title: string;
  summary?: string;
  route?: string;
  viewport?: { width: number; height: number };
  sections?: { id: string; title: string; kind?: string; description?: string; items?: string[] }[];
  states?: { id: string; title: string; description?: string }[];
  decisions?: { id: string; title: string; why?: string; instead?: string }[];
  notes?: string[];
}

const words = maybe(isText);
const docRules = shaped({
  version: isNumber,
  title: isText,
  summary: words,
  route: words,
  file: words,
  image: words,
  viewport: maybe(shaped({ width: isNumber, height: isNumber })),
  sections: maybe(
    listOf(
      shaped({ id: words, title: isText, kind: words, description: words, items: maybe(listOf(isText)) }),
    ),
  ),
  states: maybe(listOf(shaped({ id: words, title: isText, description: words, file: words }))),
  decisions: maybe(listOf(shaped({ id: words, title: isText, why: words, instead: words }))),
  notes: maybe(listOf(isText)),
});

export const isProposalScreenDoc = (value: unknown): value is ProposalScreenDoc => docRules(value);

// The flow as a picture

const [COLUMN, HEIGHT, GAP] = [264, 56, 28];

/** From left to right: each screen in a column after all that lead to it. */
export function flowLayout({ nodes, edges }: ProposalFlow): Map<string, { x: number; y: number }> {
  const entered = new Set(edges.map(({ target }) => target));
  let roots = nodes.filter(({ id, kind }) => kind === 'start' || !entered.has(id));
  // If everything is led to, as in a pure circle, the first node serves as the start. Without any
  // nodes the list stays empty.
  if (roots.length === 0) roots = nodes.slice(0, 1);
  const onwards = waysOnwards(nodes, edges, roots);
  const columns = new Map(roots.map(({ id }) => [id, 0]));
  const queue = roots.map(({ id }) => id);
  // Compares with undefined because an empty id is also a text and must not end the loop. It does
  // end, as `onwards` holds no circles.
  for (let id = queue.shift(); id !== undefined; id = queue.shift()) {
    const next = columns.get(id)! + 1;
    for (const target of onwards.get(id) ?? []) {
      // A node only ever moves right, and is queued again so that what follows it moves too. With
      // a-b, b-c, b-d and d-c, c first gets column 2 from b, then 3 from d.
      if ((columns.get(target) ?? -1) >= next) continue;
      columns.set(target, next);
      queue.push(target);
    }
  }
  let last = Math.max(-1, ...columns.values());
  // Nodes that no root leads to get a column each after the last one. If that is 3, they stand in
  // 4 and 5.
  for (const { id } of nodes) if (!columns.has(id)) columns.set(id, ++last);

  const places = new Map<string, { x: number; y: number }>();
  for (const column of new Set(columns.values())) {
    const own = nodes.filter(({ id }) => columns.get(id) === column);
    // Half the height of the column, so that it is centred on zero. Three nodes take 3 × 56 + 2 ×
    // 28 = 224, so they start at -112, -28 and 56.
    const half = (HEIGHT * own.length + GAP * (own.length - 1)) / 2;
    for (const [i, { id }] of own.entries())
      places.set(id, { x: COLUMN * column, y: (HEIGHT + GAP) * i - half });
  }
  return places;
}

const LANE = 24;

/**
 * How high each way runs that doesn't lead to the next column: ways back below all screens, those that pass a column above
 * them. Straight, they would seem to lead to every screen that they run behind.
 */
export function detours({ edges }: ProposalFlow, places: ReturnType<typeof flowLayout>): (number | null)[] {
  const heights = [...places.values()].map(({ y }) => y);
  // Both count outwards from the edges of the drawing, one lane for each detour, so no two run at
  // the same height.
  let below = Math.max(...heights) + HEIGHT;
  let above = Math.min(...heights);
  return edges.map(({ source, target }) => {
    // The distance in columns, read back from x. Zero, for two in the same column, goes below like
    // a way back.
    const columns = ((places.get(target)?.x ?? 0) - (places.get(source)?.x ?? 0)) / COLUMN;
    if (columns === 1) return null;
    if (columns > 1) above -= LANE;
    else below += LANE;
    return columns > 1 ? above : below;
  });
}

/** Where each screen leads, without the ways back: whoever goes in a circle never arrives. */
function waysOnwards(
  nodes: ProposalFlow['nodes'],
  edges: ProposalFlow['edges'],
  roots: ProposalFlow['nodes'],
): Map<string, string[]> {
  const known = new Set(nodes.map(({ id }) => id));
  const onwards = new Map<string, string[]>();
  // The nodes on the path being followed right now. A way to one of them would close a circle and
  // is left out.
  const above = new Set<string>();
  const visit = (id: string) => {
    if (onwards.has(id)) return;
    above.add(id);
    const own: string[] = [];
    // Entered before going deeper, so that a node met again is not gone through twice.
    onwards.set(id, own);
    for (const { source, target } of edges) {
      // Ways to ids that no node has are dropped too, since they would otherwise get a column
      // without a box.
      if (source !== id || above.has(target) || !known.has(target)) continue;
      own.push(target);
      visit(target);
    }
    // Off the path again: a node that two ways lead to is no circle, and the second way has to
    // count.
    above.delete(id);
  };
  for (const { id } of roots) visit(id);
  return onwards;
}
