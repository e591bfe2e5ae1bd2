/*
 * Carries an element picked in the running app through a plain-text message and back.
 * `readSelection` turns a preview's message into bounded, one-line fields, `selectionContext`
 * writes these as a block ahead of the user's words, and `parsePointedAt` later takes that block,
 * and references written inline in brackets, out of the stored text again. Writer and reader share
 * `INTRO` and the line names, so both have to change together.
 */
import { beginningOf, cutText, inOneLine } from '@/common/text/text-clamp.pure';
import { wordsOfPrompt } from './context-block.pure';

/**
 * The element a user points at in the running app. It travels with the next message as plain text,
 * and is read back out of stored messages to be shown as a chip.
 */
export interface CanvasSelection {
  /** `file:line:column`, when the app's development build says so. */
  src?: string;
  component?: string;
  /** CSS path. */
  selector: string;
  tag: string;
  text: string;
  rect: { x: number; y: number; width: number; height: number };
}

/**
 * The text form has no place for `rect`, so a selection that was read back can't have one.
 */
export type PointedAt = Omit<CanvasSelection, 'rect'>;

/**
 * Also the mark by which `readLeadingBlock` knows its block. With other wording, messages already
 * stored would show the whole block as the user's words.
 */
const INTRO = 'The user is pointing at something in the running app.';
/**
 * Limits the scan for each `[<`, so that an unclosed bracket doesn't run through a long message.
 */
const MAX_REFERENCE = 4_000;

/** Takes a selection from a preview's message, or nothing when it is something else. */
export function readSelection(message: unknown): CanvasSelection | undefined {
  const given = message as Record<string, unknown> | null;
  if (typeof given !== 'object' || given === null || given.type !== 'bm-canvas:select') return undefined;
  // One line per field matters: a line break in page text could start a line that reads as another
  // field, or a blank line that ends the block early.
  const clip = (value: unknown, max: number) =>
    typeof value === 'string' ? beginningOf(inOneLine(value), max) : '';
  const selector = clip(given.selector, 200);
  if (!selector) return undefined;
  const rect = (given.rect ?? {}) as Record<string, unknown>;
  const number = (value: unknown) => (typeof value === 'number' && Number.isFinite(value) ? value : 0);
  return {
    src: clip(given.src, 200) || undefined,
    component: clip(given.component, 80) || undefined,
    selector,
    tag: clip(given.tag, 40) || 'element',
    text: clip(given.text, 120),
    rect: { x: number(rect.x), y: number(rect.y), width: number(rect.width), height: number(rect.height) },
  };
}

/**
 * The greedy first group leaves only the last two numbers outside the file, so `C:/a.tsx:12:4`
 * gives `C:/a.tsx` and `12`. The column is required but dropped.
 */
function parseSource(src: string | undefined): { file: string; line: string } | undefined {
  const [, file, line] = /^(.+):(\d+):(\d+)$/.exec(src ?? '') ?? [];
  return file && line ? { file, line } : undefined;
}

/** The lines that tell the agent where the element is. */
export function selectionContext(selection: PointedAt): string {
  // A `src` of another shape counts as none, and the CSS path is written instead. Only one of the
  // two places is ever written.
  const source = parseSource(selection.src);
  return [
    INTRO,
    `Element: <${selection.tag}>`,
    ...(selection.component ? [`Rendered by component: ${selection.component}`] : []),
    ...(selection.text ? [`Its text: ${JSON.stringify(selection.text)}`] : []),
    ...(source
      ? [
          `Written at: ${source.file} line ${source.line}`,
          'That location comes from the dev build and is exact — open that file and edit that element rather than searching for it.',
        ]
      : [
          `CSS path: ${selection.selector}`,
          'This app has no source stamp, so the file is NOT known — find the element from its text and CSS path, and say which file you changed.',
        ]),
  ].join('\n');
}

export function selectionLabel({ text, component, tag, src }: PointedAt): string {
  if (text) return cutText(text, 41);
  if (component) return `<${component}>`;
  const file = parseSource(src)?.file.split('/').pop();
  return file ? `<${tag}> in ${file}` : `<${tag}>`;
}

export const selectionDetail = ({ src, selector }: PointedAt) => src ?? selector;

/** Splits a stored message into the words and the elements it points at. */
export function parsePointedAt(text: string): { body: string; references: PointedAt[] } {
  // The block goes first, so that a `[<` in its quoted text isn't taken for an inline reference.
  const leading = readLeadingBlock(text);
  const references = leading ? [leading.reference] : [];
  const source = leading ? leading.rest : text;

  let body = '';
  let cursor = 0;
  // The search moves on by one character, not past the bracket, so a reference nested in a
  // rejected one is still found.
  for (let at = source.indexOf('[<'); at >= 0; at = source.indexOf('[<', at + 1)) {
    // Lies inside a reference that was already cut out.
    if (at < cursor) continue;
    const end = closingBracket(source, at);
    const reference = end > 0 ? readInline(source.slice(at, end)) : undefined;
    if (!reference) continue;
    references.push(reference);
    body += source.slice(cursor, at);
    cursor = end;
  }
  body += source.slice(cursor);
  // Without references the text returns untouched, spacing included. Only the gaps left by cutting
  // are worth tidying.
  if (references.length === 0) return { body: text, references };
  return {
    body: body
      .replace(/[ \t]+/g, ' ')
      .replace(/\n{3,}/g, '\n\n')
      .trim(),
    references,
  };
}

/** A person's stored message in plain words, for places that show nothing else of it. */
export const wordsOfMessage = (text: string) => parsePointedAt(wordsOfPrompt(text)).body;

function readLeadingBlock(text: string): { reference: PointedAt; rest: string } | undefined {
  const start = text.trimStart();
  if (!start.startsWith(`${INTRO}\n`)) return undefined;
  // The block ends at the first blank line. When there is none, the whole text is the block and
  // `rest` is empty.
  const [block = ''] = start.split(/\n[ \t]*\n/, 1);
  const line = (name: string) =>
    block
      .split('\n')
      .find((entry) => entry.startsWith(`${name}: `))
      ?.slice(name.length + 2);
  const tag = /^<([^<>]+)>$/.exec(line('Element') ?? '')?.[1];
  if (!tag) return undefined;
  const [, file, row] = /^(.+) line (\d+)$/.exec(line('Written at') ?? '') ?? [];
  return {
    reference: {
      tag,
      component: line('Rendered by component'),
      text: decodeText(line('Its text')),
      src: file ? `${file}:${row}:1` : undefined,
      selector: line('CSS path') ?? tag,
    },
    rest: start.slice(block.length),
  };
}

function decodeText(quoted: string | undefined): string {
  // Undoes the `JSON.stringify` of `selectionContext`. Text that isn't valid JSON is kept as it
  // stands.
  try {
    return quoted ? String(JSON.parse(quoted)) : '';
  } catch {
    return quoted ?? '';
  }
}

/** Where the bracket opened at `start` closes, or -1. */
function closingBracket(text: string, start: number): number {
  // Counting depth lets `[<img alt="Cat [1]">]` close at its last bracket: 1, 2, 1, 0. The result
  // is the index just after it, ready for `slice`.
  let depth = 0;
  for (let i = start; i < Math.min(text.length, start + MAX_REFERENCE); i++) {
    if (text[i] === '[') depth++;
    else if (text[i] === ']' && --depth === 0) return i + 1;
  }
  return -1;
}

function readInline(reference: string): PointedAt | undefined {
  const inside = reference.slice(1, -1);
  const [, selector] = /selector:\s*([^\n]+?)\s*$/m.exec(inside) ?? [];
  // `in Card (at src/Card.tsx:3:7)` gives component and place; the next pattern takes a bare `in
  // src/Card.tsx:3:7`, which names no component.
  const [, component, named] = /\bin ([\w$.]+) \(at ([^()]+?:\d+:\d+)\)/.exec(inside) ?? [];
  const src = named ?? /\bin ([^\s()]+\.\w+:\d+:\d+)/.exec(inside)?.[1];
  const tag = /^<([\w-]+)/.exec(inside)?.[1];
  // A tag alone isn't enough: `[<i> nothing]` has no place, so it stays in the user's words.
  if (!tag || !(selector || src)) return undefined;
  const text = /\balt="([^"]*)"/.exec(inside)?.[1]?.slice(0, 120) ?? '';
  return { tag, component, src, selector: selector ?? tag, text };
}
