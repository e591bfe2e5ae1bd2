/**
 * Functions that run inside a page. Each is sent there as its own source, so it can use nothing from around it. What
 * they answer comes from the page and is only ever handed on.
 */

/** A call of one of them as the text of a script. */
export const scriptOf = <A extends unknown[]>(run: (...args: A) => unknown, ...args: A): string =>
  `(${run})(${args.map((argument) => JSON.stringify(argument)).join(', ')})`;

export const AGENT_BORDER_ID = '__brimlet_agent_border';
const SHOWN_AS = '--brimlet-agent-border';

/** Only opacity moves, which costs the page no repainting; and no style of the page can change any of it. */
const BORDER_CSS = `
@keyframes breathe { from, to { opacity: 0.65 } 50% { opacity: 1 } }
:host {
  ${important({
    display: `var(${SHOWN_AS}, block)`,
    position: 'fixed',
    inset: '0',
    'z-index': '2147483647',
    'pointer-events': 'none',
    'box-sizing': 'border-box',
    'border-radius': '12px',
    border: '3.5px solid #0d81d1',
    'box-shadow': [
      'inset 0 0 40px #0d81d14f',
      'inset 0 0 100px #1a5a8a30',
      '0 0 8px #0d81d1',
      '0 0 20px #0d81d1ab',
      '0 0 45px #359aff80',
      '0 0 90px #359aff4f',
      '0 0 150px #359aff30',
    ].join(', '),
    animation: 'breathe 3.5s ease-in-out infinite',
  })}
}`;

function important(style: Record<string, string>): string {
  return Object.entries(style)
    .map(([name, value]) => `${name}: ${value} !important;`)
    .join('\n  ');
}

export const BORDER = { id: AGENT_BORDER_ID, css: BORDER_CSS };

export function drawBorder({ id, css }: typeof BORDER): void {
  document.getElementById(id)?.remove();
  const border = document.createElement('div');
  border.id = id;
  // Many pages refuse style elements that aren't their own, but none refuses this.
  const look = new CSSStyleSheet();
  look.replaceSync(css);
  border.attachShadow({ mode: 'open' }).adoptedStyleSheets = [look];
  document.body.append(border);
}

export function eraseBorder(id: string): void {
  document.getElementById(id)?.remove();
}

export const BORDER_HIDDEN = `:root { ${SHOWN_AS}: none; }`;

/** Adds the rule to the page's own, or takes it away again. */
export function setRule({ rule, on }: { rule: string; on: boolean }): void {
  const others = document.adoptedStyleSheets.filter(({ cssRules }) => cssRules[0]?.cssText !== rule);
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(rule);
  document.adoptedStyleSheets = on ? [...others, sheet] : others;
}

/** No text when nothing on the page matches. */
export function readPageText(selector: string): { title: string; url: string; text: string | null } {
  const part = document.querySelector<HTMLElement>(selector);
  // biome-ignore lint/performance/useDomNodeTextContent: only what the page shows.
  return { title: document.title, url: location.href, text: part?.innerText ?? null };
}

export interface WhichPage {
  url: string;
  /** It stays the same while a page writes something else into its own address, as maps do. */
  placeInHistory?: string;
}

export function whichPage(): WhichPage {
  // Firefox and Safari may lack it.
  const entry = window.navigation?.currentEntry;
  return { url: location.href, ...(entry && { placeInHistory: `${performance.timeOrigin} ${entry.key}` }) };
}

export interface PageTable {
  headers: string[];
  rows: string[][];
}

/** The number of tables when there is none at the index. */
export function readPageTable(index: number): PageTable | number {
  const tables = document.querySelectorAll('table');
  const table = tables[index];
  if (!table) return tables.length;
  // What isn't shown at all gives away its whole text.
  const texts = (root: Element, selector: string) =>
    [...root.querySelectorAll<HTMLElement>(selector)].map((cell) =>
      // biome-ignore lint/performance/useDomNodeTextContent: only what the page shows.
      cell.checkVisibility() ? cell.innerText.trim() : '',
    );
  return {
    headers: texts(table, 'th'),
    rows: [...table.querySelectorAll(':scope tbody tr')].map((row) => texts(row, 'td')),
  };
}

export interface FileInput {
  index: number;
  name: string | null;
  id: string | null;
  accept: string | null;
  multiple: boolean;
  visible: boolean;
  /** Finds this input and no other. */
  selector: string;
}

export function listFileInputs(): FileInput[] {
  const all = 'input[type="file"]';
  const pathTo = (element: Element): string => {
    const { parentElement: parent, localName } = element;
    if (!parent) return localName;
    return `${pathTo(parent)} > :nth-child(${[...parent.children].indexOf(element) + 1})`;
  };
  return [...document.querySelectorAll<HTMLInputElement>(all)].map((input, index) => {
    const { name, id, accept, multiple } = input;
    const { width, height } = input.getBoundingClientRect();
    const short = [
      id && `#${CSS.escape(id)}`,
      name && `${all}[name="${CSS.escape(name)}"]`,
      `${all}:nth-of-type(${index + 1})`,
    ].find((selector) => {
      const found = selector ? document.querySelectorAll(selector) : [];
      return found.length === 1 && found[0] === input;
    });
    return {
      index,
      name: name || null,
      id: id || null,
      accept: accept || null,
      multiple,
      visible: width > 0 && height > 0,
      selector: short || pathTo(input),
    };
  });
}

/**
 * Notes what the fields of the page get from the system's file dialog, for `heardOfFiles`. True when one of them takes a
 * whole folder.
 */
export function listenForFiles(): boolean {
  const heard = { outcome: '' };
  Object.assign(window, { [Symbol.for('brimlet-files')]: heard });
  // What happens in a part with a root of its own isn't told outside.
  let takesFolder = false;
  const listenIn = (root: Document | ShadowRoot) => {
    takesFolder ||= root.querySelector('input[webkitdirectory]') !== null;
    for (const type of ['change', 'cancel']) {
      root.addEventListener(
        type,
        ({ target }) => {
          if (!(target instanceof HTMLInputElement) || target.type !== 'file') return;
          // A folder that the browser was asked to keep arrives as one without files.
          heard.outcome = target.files?.length ? type : 'cancel';
        },
        true,
      );
    }
    for (const { shadowRoot } of root.querySelectorAll('*')) if (shadowRoot) listenIn(shadowRoot);
  };
  listenIn(document);
  return takesFolder;
}

/** "change" when it has got files, "cancel" when it was refused them. */
export const heardOfFiles = (): string =>
  (window as unknown as Record<symbol, { outcome: string } | undefined>)[Symbol.for('brimlet-files')]
    ?.outcome ?? '';

export interface DroppedFile {
  /** Base64. */
  data: string;
  name: string;
  type: string;
}

/** False when the page has no place to drop the file on. */
export function dropFile(
  given: Element | null | undefined,
  { target, file }: { target: string; file: DroppedFile },
): boolean {
  const zone =
    given ??
    document.querySelector(target) ??
    document.querySelector('[class*="drop"]') ??
    document.querySelector('[class*="upload"]');
  if (!zone) return false;
  const bytes = Uint8Array.from(atob(file.data), (character) => character.charCodeAt(0));
  const dataTransfer = new DataTransfer();
  dataTransfer.items.add(new File([bytes], file.name, { type: file.type }));
  for (const type of ['dragenter', 'dragover', 'drop']) {
    zone.dispatchEvent(new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer }));
  }
  return true;
}
