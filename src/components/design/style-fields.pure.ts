/*
 * Turns an inspected element into what the editors show, and turns what is typed there back into
 * changes of its own style. For single controls, tables of properties become titled groups of
 * fields, and a typed value is completed until the property accepts it. For the style as text, the
 * inline declarations are written out, read back line by line and then reduced to the differences.
 * The same element also yields the address of its picture and a description in words. Nothing here
 * keeps state or touches the page; the check for valid values is handed in.
 */
import type { InspectedNode } from '@/common/design/frame-messages';
import { beginningOf } from '@/common/text/text-clamp.pure';

/** Which looks of an element can be changed by hand, and what its own style says as text. */

export interface StyleField {
  prop: string;
  label: string;
  kind: 'select' | 'color' | 'text';
  /**
   * Present only where `kind` is select.
   */
  options?: readonly string[];
  /**
   * The inline value if there is one, otherwise the same as `computed`.
   */
  value: string;
  /** What that comes to on the page, such as the colour behind a name or a variable. */
  computed: string;
  /** The element's own style sets it. */
  overridden: boolean;
}

/**
 * The third entry decides the control: a list makes a select, 'color' a swatch with a text field,
 * and nothing a plain text field.
 */
type Spec = readonly [prop: string, label: string, kind?: 'color' | readonly string[]];

/**
 * Strings, since they are compared with style values, which are strings too.
 */
const WEIGHTS = ['300', '400', '500', '600', '700', '800'];

/**
 * The order here is the order on screen: fieldGroups filters this list and doesn't follow the
 * order of `props` in GROUPS.
 */
const SIMPLE: readonly Spec[] = [
  ['font-family', 'Font'],
  ['font-size', 'Size'],
  ['color', 'Colour', 'color'],
  ['font-weight', 'Weight', WEIGHTS],
  ['font-style', 'Style', ['normal', 'italic']],
  ['text-align', 'Align', ['start', 'center', 'end', 'justify']],
  ['line-height', 'Line height'],
  ['letter-spacing', 'Spacing'],
  ['text-transform', 'Case', ['none', 'uppercase', 'lowercase', 'capitalize']],
  ['background-color', 'Background', 'color'],
  ['border-radius', 'Corners'],
  ['opacity', 'Opacity'],
];

/**
 * No property is in both tables, so the two tabs never offer the same one.
 */
const PRO: readonly Spec[] = [
  ['display', 'Display', ['block', 'inline', 'inline-block', 'flex', 'inline-flex', 'grid', 'none']],
  ['flex-direction', 'Direction', ['row', 'column', 'row-reverse', 'column-reverse']],
  ['align-items', 'Align', ['normal', 'stretch', 'flex-start', 'center', 'flex-end', 'baseline']],
  [
    'justify-content',
    'Justify',
    ['normal', 'flex-start', 'center', 'flex-end', 'space-between', 'space-around', 'space-evenly'],
  ],
  ['gap', 'Gap'],
  ['width', 'Width'],
  ['height', 'Height'],
  ['max-width', 'Max width'],
  ['padding-top', 'Padding top'],
  ['padding-right', 'Padding right'],
  ['padding-bottom', 'Padding bottom'],
  ['padding-left', 'Padding left'],
  ['margin-top', 'Margin top'],
  ['margin-bottom', 'Margin bottom'],
  ['position', 'Position', ['static', 'relative', 'absolute', 'fixed', 'sticky']],
  ['top', 'Top'],
  ['left', 'Left'],
  ['z-index', 'Layer'],
  ['border-top-width', 'Border'],
  ['border-top-style', 'Line', ['none', 'solid', 'dashed', 'dotted', 'double']],
  ['border-top-color', 'Line colour', 'color'],
  ['box-shadow', 'Shadow'],
  ['filter', 'Filter'],
  ['transform', 'Transform'],
  ['overflow', 'Overflow', ['visible', 'hidden', 'auto', 'scroll', 'clip']],
];

/**
 * An entry without `props` takes whatever its tab's table has left over: in simple, the
 * background, corners and opacity. A property added to a table but to no group lands there. A
 * second such entry in a tab would show the same fields again.
 */
const GROUPS = {
  simple: [
    {
      title: 'Text',
      props: [
        'font-family',
        'font-size',
        'color',
        'font-weight',
        'font-style',
        'text-align',
        'line-height',
        'letter-spacing',
        'text-transform',
      ],
    },
    { title: 'Appearance' },
  ],
  pro: [
    { title: 'Layout', props: ['display', 'flex-direction', 'align-items', 'justify-content', 'gap'] },
    { title: 'Sizing', props: ['width', 'height', 'max-width'] },
    {
      title: 'Spacing',
      props: [
        'padding-top',
        'padding-right',
        'padding-bottom',
        'padding-left',
        'margin-top',
        'margin-bottom',
      ],
    },
    { title: 'Position', props: ['position', 'top', 'left', 'z-index'] },
    { title: 'Border & effects' },
  ],
} satisfies Record<string, { title: string; props?: string[] }[]>;

export interface FieldGroup {
  title: string;
  fields: StyleField[];
}

/**
 * Properties that `styles` doesn't have are left out, and so are groups that end up empty.
 */
export function fieldGroups(tab: 'simple' | 'pro', { styles, inline }: InspectedNode): FieldGroup[] {
  const fields = (tab === 'simple' ? SIMPLE : PRO)
    .filter(([prop]) => prop in styles)
    .map(([prop, label, kind]): StyleField => {
      const isChoice = Array.isArray(kind);
      return {
        prop,
        label,
        kind: isChoice ? 'select' : kind === 'color' ? 'color' : 'text',
        ...(isChoice && { options: kind as readonly string[] }),
        value: inline[prop] ?? styles[prop] ?? '',
        computed: styles[prop] ?? '',
        overridden: prop in inline,
      };
    });
  // Given a wider type because GROUPS keeps the exact shape of each entry, and some of those have
  // no `props`.
  const groups: readonly { title: string; props?: string[] }[] = GROUPS[tab];
  const named = new Set(groups.flatMap(({ props = [] }) => props));
  return groups
    .map(({ title, props }) => ({
      title,
      fields: fields.filter(({ prop }) => (props ? props.includes(prop) : !named.has(prop))),
    }))
    .filter((group) => group.fields.length > 0);
}

/**
 * What somebody means who writes sizes without their unit, or a colour without its hash. Nothing if the property takes no
 * such value.
 */
export function meantValue(
  prop: string,
  typed: string,
  isValid: (prop: string, value: string) => boolean,
): string | undefined {
  // Empty means that the property is to be cleared, so it is no refusal and isn't checked.
  if (!typed) return typed;
  // The check takes a bare value, so `12 !important` is split into `12` and ` !important`, which
  // is put back at the end.
  const [, value = typed, important = ''] = /^(.*?)(\s*!important)?$/is.exec(typed) ?? [];
  // Only numbers that stand alone get a unit: `4 8` becomes `4px 8px`, while `1.5em` and `rgb(1,
  // 2, 3)` stay as they are.
  const sized = value.replace(/(?<!\S)-?[\d.]+(?!\S)/g, '$&px');
  // As a line height, a number is how many times its letters a line is high: 1.5 means that, and 30 a size.
  const written = Number(value) >= 10 ? [sized, value] : [value, sized];
  // The first form that the property takes wins. A z-index of 20 is tried as 20px, refused, and
  // kept as 20; a colour `ff8800` fails twice and passes with its hash.
  const meant = [...written, `#${value}`].find((one) => isValid(prop, one));
  return meant && meant + important;
}

// The style as text

export const styleText = (inline: Readonly<Record<string, string>>): string =>
  Object.entries(inline)
    .map(([prop, value]) => `${prop}: ${value};`)
    .join('\n');

/**
 * One bad line refuses the whole text, so a style that was read halfway never becomes a patch.
 */
export type ParsedStyle = { ok: true; styles: Record<string, string> } | { ok: false; error: string };

/** One declaration in each line. */
export function parseStyle(text: string): ParsedStyle {
  // If a property is written twice, the later line wins.
  const styles: Record<string, string> = {};
  // Blank lines are counted too, so that the number in an error is the one seen in the text.
  for (const [i, raw] of text.split(/\r?\n/).entries()) {
    const line = raw.trim().replace(/;$/, '').trimEnd();
    const refuse = (what: string): ParsedStyle => ({ ok: false, error: `Line ${i + 1}${what}` });
    if (!line) continue;
    // Only the first colon divides, so a value may hold more of them, as in `url(data:...)`.
    const colon = line.indexOf(':');
    // Covers a line without a colon (-1) and one that begins with it (0).
    if (colon < 1) return refuse(' is not "property: value".');
    const prop = line.slice(0, colon).trim().toLowerCase();
    const value = line.slice(colon + 1).trim();
    // Up to two hyphens may come first, for names such as `-webkit-line-clamp` and `--gap`.
    if (!/^-{0,2}[a-z][a-z\d-]*$/.test(prop)) return refuse(`: "${prop}" is not a CSS property.`);
    if (!value) return refuse(`: "${prop}" has no value.`);
    styles[prop] = value;
  }
  return { ok: true, styles };
}

/** Only what the text says differently: the rest may be shown shorter than it is. */
export function stylePatch(
  inline: Readonly<Record<string, string>>,
  wanted: Readonly<Record<string, string>>,
): Record<string, string> {
  // What is no longer in the text has to be named with an empty value; left out of the patch, it
  // would look unchanged.
  const removed = Object.keys(inline).filter((prop) => !(prop in wanted));
  const changed = Object.entries(wanted).filter(([prop, value]) => inline[prop] !== value);
  return { ...Object.fromEntries(removed.map((prop) => [prop, ''])), ...Object.fromEntries(changed) };
}

// Pictures

/** The picture that an element shows: its own, or the one behind it. */
export function pictureOf({ tag, attrs, inline, styles }: InspectedNode): string {
  if (tag === 'img') return attrs.src ?? '';
  const behind = inline['background-image'] ?? styles['background-image'] ?? '';
  // The bracket must be followed by a comma or the end, so `url("a(1).png")` is read whole. Of
  // several pictures the first counts, a gradient before it is passed over, and `none` gives an
  // empty string.
  const [, address = ''] = /url\((.*?)\)\s*(?:,|$)/.exec(behind) ?? [];
  return address.trim().replace(/^(["'])(.*)\1$/, '$2');
}

/** The element in words, for an agent who has to find it in the file. */
export function describeSelection({ id, tag, text, attrs, rect, path }: InspectedNode): string {
  const classes = (attrs.class ?? '').split(/\s+/).filter(Boolean).slice(0, 3).join(' ');
  // Leaves out the last entry of the path and keeps the four before it at most: of seven, the
  // third to the sixth.
  const above = path.slice(0, -1).slice(-4);
  // Parts that come out empty or false are dropped before joining, so an element without text
  // leaves no gap between commas.
  return [
    classes ? `<${tag} class="${classes}">` : `<${tag}>`,
    text && `whose text is "${beginningOf(text, 80)}"`,
    above.length > 0 && `inside ${above.map(({ label, tag: name }) => label || name).join(' > ')}`,
    `at element path ${id || '(root)'}`,
    `currently ${Math.round(rect.width)}x${Math.round(rect.height)}`,
  ]
    .filter(Boolean)
    .join(', ');
}
