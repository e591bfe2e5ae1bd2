/**
 * What a screen reader finds on a page, by names that a person would say: `main › region “Apps” › button “New app”`.
 */

const PRESSED =
  /^(button|checkbox|combobox|link|menuitem|menuitemcheckbox|menuitemradio|option|radio|switch|tab|treeitem)$/;
const WRITTEN = /^(searchbox|spinbutton|textbox)$/;
export const ID = /[0-9a-f]{8}-[0-9a-f-]{27}/gi;
/** Numbers, times, files, names of examples, and what is chosen now: the control is the same without them. */
const PASSING = /\d+|\bjust now\b|\bago\b|[\w-]*\.\w{2,4}\b|\bExample [^:]*|(?<!Example): .*/g;

/** What a screen reader has to tell of an element. */
export interface Told {
  role: string;
  name?: string;
  text?: string;
  ref?: string;
  url?: string;
  ariaHidden?: boolean;
  disabled?: boolean;
  selected?: boolean;
  checked?: boolean | 'mixed';
  children?: (Told | string)[];
}

export interface Sight {
  /** References of what can be pressed, by the names that lead there. */
  controls: Map<string, string>;
  /** The same of what can be written into. */
  fields: Map<string, string>;
  texts: string[];
}

/** Addresses that differ only in whose page it is, or in what is chosen there, show the same page. */
export function pageOf(address: string): string {
  const { pathname, searchParams } = new URL(address, 'http://app');
  const named = [...searchParams].filter(([, value]) => value.match(ID)).map(([name]) => `${name}=…`);
  return [pathname.replace(ID, '…'), named.sort().join('&')].filter(Boolean).join('?');
}

/** The members of a list: those that are built alike do alike, so that two stand for all. */
const MEMBER = /^(article|checkbox|listitem|menuitemcheckbox|menuitemradio|option|radio|row|treeitem)$/;
export const ALIKE = 2;
/** Of a dialog. */
export const FOOT = 'contentinfo';

const shapeOf = (node: Told | string): string =>
  typeof node === 'string' ? '' : `${node.role}(${(node.children ?? []).map(shapeOf)})`;

function membersThatDiffer(children: readonly (Told | string)[]) {
  const count = new Map<string, number>();
  return children.filter((child) => {
    if (typeof child === 'string' || !MEMBER.test(child.role)) return true;
    const shape = shapeOf(child);
    count.set(shape, (count.get(shape) ?? 0) + 1);
    return count.get(shape)! <= ALIKE;
  });
}

const partsOf = ({ role, name, children = [] }: Told): string[] =>
  role === 'region' && name
    ? [name]
    : children.flatMap((child) => (typeof child === 'string' ? [] : partsOf(child)));

/** A dialog that has parts is known by them: it is the same for each thing that it can be about. */
function nameOf(node: Told): string {
  const parts = node.role === 'dialog' ? partsOf(node) : [];
  return parts.length > 1 ? parts.join(', ') : (node.name ?? '');
}

export function sightOf(tree: Told[]): Sight {
  const sight: Sight = { controls: new Map(), fields: new Map(), texts: [] };
  const visit = (node: Told | string, within: string[]) => {
    if (typeof node === 'string') return void sight.texts.push(node);
    const { role, text, ref, url } = node;
    const name = nameOf(node);
    // An app that is looked at there is somebody else's.
    if (role === 'iframe' || node.ariaHidden) return;
    if (text) sight.texts.push(text);
    const words = (url ? pageOf(url) : name).replace(PASSING, '#');
    const own = words ? `${role} “${words}”` : role;
    const isChosen = node.selected || (node.checked && /radio/.test(role)) || url === '';
    const isControl = PRESSED.test(role) || WRITTEN.test(role);
    const key = [...within, own].join(' › ');
    const places = WRITTEN.test(role) ? sight.fields : sight.controls;
    if (isControl && ref && !node.disabled && !isChosen && !places.has(key)) places.set(key, ref);
    const isPlace = role === 'main' || role === FOOT || (name && !isControl && role !== 'generic');
    const inside = isPlace ? [...within, own] : within;
    for (const child of membersThatDiffer(node.children ?? [])) visit(child, inside);
  };
  for (const node of tree) visit(node, []);
  return sight;
}
