import { isRecord } from '@/common/daemon/json.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';

/**
 * What people and agents mark on the design board: where a screen leads, sticky notes, ink. Anybody may write the file they
 * are kept in, so every field is read again with its limits, before it is drawn and before it is stored.
 */

export interface CanvasLink {
  id: string;
  /** Ids of pages. */
  from: string;
  to: string;
  label?: string;
}

export interface CanvasNote {
  id: string;
  x: number;
  y: number;
  width: number;
  height: number;
  text: string;
}

export interface InkStroke {
  id: string;
  color: string;
  /** x1, y1, x2, y2, … */
  points: number[];
}

export interface CanvasAnnotations {
  links: CanvasLink[];
  notes: CanvasNote[];
  ink: InkStroke[];
}

export const MAX_LINKS = 400;
export const MAX_NOTES = 200;
export const MAX_INK = 300;
/** Of one stroke. */
export const MAX_POINTS = 2000;
export const MAX_TEXT = 2000;
const MIN_NOTE = 120;
const MIN_NOTE_HEIGHT = 80;
const MAX_NOTE = 1200;
export const NOTE_SIZE = { width: 260, height: 160 } as const;
/** A stroke's colour becomes part of a drawing's markup, so it is one of these; the first one stands in for any other. */
export const INK_COLORS = ['#111113', '#e5484d', '#f5a524', '#0071e3', '#16a34a'] as const;

const MAX_ID = 120;
const MAX_PAGE_ID = 200;
const MAX_LABEL = 80;

const cut = (value: unknown, limit: number) => (typeof value === 'string' ? beginningOf(value, limit) : '');
const word = (value: unknown, limit: number) => cut(value, limit).trim();
const number = (value: unknown, otherwise: number) =>
  typeof value === 'number' && Number.isFinite(value) ? value : otherwise;
const between = (least: number, value: number, most: number) => Math.min(Math.max(value, least), most);
const records = (value: unknown, limit: number) =>
  Array.isArray(value) ? value.slice(0, limit).filter(isRecord) : [];

/** Marks are moved and taken away by their ids: of two that were written with one, each gets its own. */
function ownIds(kind: string) {
  const taken = new Set<string>();
  return (entry: Record<string, unknown>): string => {
    const wanted = word(entry.id, MAX_ID) || `${kind}-${taken.size + 1}`;
    let id = wanted;
    for (let n = 2; taken.has(id); n++) id = `${wanted}-${n}`;
    taken.add(id);
    return id;
  };
}

/** Links lead from one page of `pageIds` to another; without these, the ends were checked before. */
export function readAnnotationsFrom(value: unknown, pageIds?: ReadonlySet<string>): CanvasAnnotations {
  const given = isRecord(value) ? value : {};
  const links: CanvasLink[] = [];
  const linkId = ownIds('link');
  for (const entry of records(given.links, MAX_LINKS)) {
    const [from, to] = [word(entry.from, MAX_PAGE_ID), word(entry.to, MAX_PAGE_ID)];
    if (!from || !to || from === to) continue;
    if (pageIds && !(pageIds.has(from) && pageIds.has(to))) continue;
    if (links.some((link) => link.from === from && link.to === to)) continue;
    const label = word(entry.label, MAX_LABEL);
    links.push({ id: linkId(entry), from, to, ...(label && { label }) });
  }
  const noteId = ownIds('note');
  const notes = records(given.notes, MAX_NOTES).map((entry): CanvasNote => {
    const whole = (field: unknown, otherwise: number) => Math.round(number(field, otherwise));
    return {
      id: noteId(entry),
      x: whole(entry.x, 0),
      y: whole(entry.y, 0),
      width: between(MIN_NOTE, whole(entry.width, NOTE_SIZE.width), MAX_NOTE),
      height: between(MIN_NOTE_HEIGHT, whole(entry.height, NOTE_SIZE.height), MAX_NOTE),
      text: cut(entry.text, MAX_TEXT),
    };
  });
  const ink: InkStroke[] = [];
  const inkId = ownIds('ink');
  for (const entry of records(given.ink, MAX_INK)) {
    const points = readPoints(entry.points);
    if (!points) continue;
    const color = word(entry.color, 32).toLowerCase();
    ink.push({
      id: inkId(entry),
      color: INK_COLORS.find((known) => known === color) ?? INK_COLORS[0],
      points,
    });
  }
  return { links, notes, ink };
}

/** A tenth of a pixel is all that can be seen; fifteen decimals would only fill the file. */
function readPoints(value: unknown): number[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const points = value.slice(0, MAX_POINTS * 2).map((at) => Math.round(number(at, Number.NaN) * 10) / 10);
  return points.length >= 4 && points.length % 2 === 0 && points.every(Number.isFinite) ? points : undefined;
}

type MarkedPage = { id: string; title: string } & Record<'x' | 'y' | 'width' | 'height', number>;

const middleOf = (places: readonly number[]) => (Math.min(...places) + Math.max(...places)) / 2;

/** The page that a mark is about: the topmost one under its middle. */
export function pageAt<P extends MarkedPage>(pages: readonly P[], x: number, y: number): P | undefined {
  return pages.findLast(
    (page) => x >= page.x && x <= page.x + page.width && y >= page.y && y <= page.y + page.height,
  );
}

/** The marks in words, a line each, for whoever can't see the board. */
export function summariseAnnotations(
  { links, notes, ink }: CanvasAnnotations,
  pages: readonly MarkedPage[],
): string[] {
  const titleOf = (id: string) => pages.find((page) => page.id === id)?.title ?? id;
  const told = links.map(
    ({ from, to, label }) => `${titleOf(from)} -> ${titleOf(to)}${label ? ` (${label})` : ''}`,
  );
  for (const { x, y, width, height, text } of notes) {
    const about = pageAt(pages, x + width / 2, y + height / 2);
    if (text.trim()) told.push(`${about ? `Note on ${about.title}` : 'Note'}: ${text.trim()}`);
  }
  const drawn = new Map<MarkedPage | undefined, number>();
  for (const { points } of ink) {
    const [across, down] = [0, 1].map((odd) => middleOf(points.filter((_, i) => i % 2 === odd)));
    const about = pageAt(pages, across!, down!);
    drawn.set(about, (drawn.get(about) ?? 0) + 1);
  }
  const marks = (count: number) => `${count} hand-drawn mark${count === 1 ? '' : 's'} on`;
  for (const [page, count] of drawn) if (page) told.push(`${marks(count)} ${page.title}`);
  const loose = drawn.get(undefined);
  if (loose) told.push(`${marks(loose)} the canvas itself`);
  return told;
}
