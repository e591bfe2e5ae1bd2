import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Page, Request } from 'playwright-core';
import { root } from '@/scripts/tools/run.mjs';
import type { App } from '@/test/app-driver';

/**
 * Presses everything that the app shows. It begins at the pages that have an address, looks at each as a screen reader
 * does, and presses what it hasn't pressed before, wherever that leads. Several apps share one plan.
 */

const PRESSED =
  /^(button|checkbox|combobox|link|menuitem|menuitemcheckbox|menuitemradio|option|radio|switch|tab|treeitem)$/;
const WRITTEN = /^(searchbox|spinbutton|textbox)$/;
/** One step for all fields in sight: many a button wants them first. */
const FILL = 'Fill in the fields';
const ID = /[0-9a-f]{8}-[0-9a-f-]{27}/gi;
/** Numbers, times, files, names of examples, and what is chosen now: the control is the same without them. */
const PASSING = /\d+|\bjust now\b|\bago\b|[\w-]*\.\w{2,4}\b|\bExample [^:]*|(?<!Example): .*/g;
/** What a page says instead of showing what it is for. */
const FAILED =
  /can[’']t be (read|loaded|reached)|couldn[’']t (be (read|loaded|previewed)|load)|application error|nothing at this address/i;

/** How long something may take before it counts as not happening. A busy computer is slow, too. */
const PATIENCE_MS = 10_000;
/** What hasn't changed for this long has shown what it had to show. */
const QUIET_MS = 60;
/** Whoever presses on and on makes new things, which can be pressed again. */
const DEEPEST = 6;

/** A place in the app: an address, and what to press there, one after the other. */
interface Place {
  address: string;
  way: string[];
}

/** What is left to press there, or a page to look at. */
interface Left extends Place {
  id: string;
  key: string | null;
}

/** What a screen reader has to tell of an element. */
interface Told {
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

interface Sight {
  /** References of what can be pressed, by the names that lead there. */
  controls: Map<string, string>;
  /** The same of what can be written into. */
  fields: Map<string, string>;
  texts: string[];
}

const pathOf = (url: string) => url.replace(/^\w+:\/\/[^/]+/, '');

/** Addresses that differ only in whose page it is, or in what is chosen there, show the same page. */
function pageOf(address: string): string {
  const { pathname, searchParams } = new URL(address, 'http://app');
  const named = [...searchParams].filter(([, value]) => value.match(ID)).map(([name]) => `${name}=…`);
  return [pathname.replace(ID, '…'), named.sort().join('&')].filter(Boolean).join('?');
}

/** All pages that have an address without anybody's ids in it. */
function plainPages(): string[] {
  const files = readdirSync(join(root, 'src/app'), { recursive: true, encoding: 'utf8' });
  return files
    .filter((file) => /(^|\/)page\.tsx$/.test(file) && !file.includes('['))
    .map((file) => `/${file.replace(/\/?page\.tsx$/, '')}`);
}

/** The members of a list: those that are built alike do alike, so that two stand for all. */
const MEMBER = /^(article|checkbox|listitem|menuitemcheckbox|menuitemradio|option|radio|row|treeitem)$/;
const ALIKE = 2;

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

/** A part with a name is the same wherever it stands, and so is all that stands around the page. */
const SHARED = /^(?!main|Fill)| › (article|form|log|region) “/;
const idOf = (page: string, key: string) => (SHARED.test(key) ? key : `${page} ${key}`);

function sightOf(tree: Told[]): Sight {
  const sight: Sight = { controls: new Map(), fields: new Map(), texts: [] };
  const visit = (node: Told | string, within: string[]) => {
    if (typeof node === 'string') return void sight.texts.push(node);
    const { role, name = '', text, ref, url } = node;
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
    const isPlace = role === 'main' || (name && !isControl && role !== 'generic');
    const inside = isPlace ? [...within, own] : within;
    for (const child of membersThatDiffer(node.children ?? [])) visit(child, inside);
  };
  for (const node of tree) visit(node, []);
  return sight;
}

/** What is left to press, and what came of the rest. */
export class Plan {
  readonly faults = new Set<string>();
  readonly pages = new Set<string>();
  presses = 0;
  get left() {
    return this.#left.length;
  }
  /** How many are at work, and may still find something. */
  busy = 0;
  readonly #end: number;
  readonly #known = new Set<string>();
  readonly #tried = new Set<string>();
  readonly #opened = new Set<string>();
  #left: Left[] = [];

  /** What isn't pressed by the `end` stays, so that there is still time to tell what was found. */
  constructor(end: number, only = plainPages()) {
    this.#end = end;
    for (const address of only.reverse()) this.addPage(address);
  }

  addPage(address: string): void {
    if (this.pages.has(pageOf(address))) return;
    this.pages.add(pageOf(address));
    this.#left.push({ address, way: [], id: pageOf(address), key: null });
  }

  /** Whether this is seen for the first time. */
  #isNew(id: string): boolean {
    return !this.#known.has(id) && Boolean(this.#known.add(id));
  }

  add(place: Place, page: string, sight: Sight): void {
    if (place.way.length >= DEEPEST) return;
    const left = (key: string): Left => ({ ...place, id: idOf(page, key), key });
    const found = [...sight.controls.keys()].map(left).filter(({ id }) => this.#isNew(id));
    this.#left.push(...found.reverse());
    const fields = [...sight.fields.keys()].filter((key) => this.#isNew(idOf(page, key)));
    if (fields.length > 0) this.#left.push({ ...left(FILL), id: idOf(page, FILL) });
  }

  /** For once: it went as it was to be pressed. */
  putBack(one: Left): void {
    if (this.#tried.has(one.id)) return;
    this.#tried.add(one.id);
    this.#left.unshift(one);
  }

  /** What brings something that is left into sight without opening its page anew, if it works. */
  #opener({ controls }: Sight): Left | undefined {
    const hidden = this.#left.findLast(
      ({ id, way }) => controls.has(way.at(-1) ?? '') && !this.#opened.has(id),
    );
    if (!hidden) return undefined;
    this.#opened.add(hidden.id);
    const way = hidden.way.slice(0, -1);
    const key = hidden.way.at(-1)!;
    return { ...hidden, way, key, id: key };
  }

  /** Something of what is in sight, if there is any left of it. */
  next(page = '', sight?: Sight) {
    if (Date.now() > this.#end) return undefined;
    const found = this.#left.findLast(
      ({ id, key }) => !sight || (key && (key === FILL || sight.controls.has(key)) && id === idOf(page, key)),
    );
    this.#left = this.#left.filter((each) => each !== found);
    return found ?? (sight && this.#opener(sight));
  }
}

const LEAVE = 'Leave anyway';
const GONE = 'gone';
const BEHIND = 'behind a dialog';

/** Where a pointer meets the element, or what keeps it from that. Runs in the page. */
function spotOf(element: Element): { x: number; y: number } | string | null {
  element.scrollIntoView({ block: 'center', inline: 'nearest' });
  const open = document.querySelector('[role$=dialog][data-state=open]');
  if (open && !element.closest('[data-radix-popper-content-wrapper], [role$=dialog]'))
    return 'behind a dialog';
  let over = 'nothing of it shows';
  for (const { left, top, width, height } of element.getClientRects()) {
    // It shows once it has the focus.
    if (width <= 1 || height <= 1) return null;
    for (const part of [0.5, 0.15, 0.85]) {
      const spot = { x: left + width * part, y: top + height * 0.5 };
      const hit = document.elementFromPoint(spot.x, spot.y);
      if (!hit) continue;
      if (element.contains(hit) || hit.closest('label')?.control === element) return spot;
      over = `under ${(hit.cloneNode() as Element).outerHTML.slice(0, 200)}`;
    }
  }
  return over;
}

/** What one could write into a field. Runs in the page. */
function exampleFor(element: Element): string | null {
  if (element.matches('[readonly], [aria-readonly=true]')) return null;
  const examples: Record<string, string> = {
    email: 'ada@example.com',
    url: 'http://localhost/',
    date: '2030-01-31',
    time: '10:00',
    'datetime-local': '2030-01-31T10:00',
  };
  return examples[element.getAttribute('type') ?? ''] ?? '7';
}

/** Notes in the page when it last changed. Runs before its own scripts. */
function noteChanges(): void {
  // Nobody looks, and drawing what moves is most of the work.
  const still = new CSSStyleSheet();
  still.replaceSync('*, ::before, ::after { animation: none !important; transition: none !important }');
  document.adoptedStyleSheets = [still];
  let latest = performance.now();
  let since = 0;
  let focus: Element | null = null;
  let pressed: EventTarget | null = null;
  const observer = new MutationObserver(() => {
    latest = performance.now();
  });
  observer.observe(document, { subtree: true, childList: true, attributes: true, characterData: true });
  const onPress = ({ target }: Event) => {
    pressed = target;
  };
  addEventListener('pointerdown', onPress, true);
  const hasChanged = () => {
    const { activeElement } = document;
    // Whatever is pressed gets the focus; only a field does something with it.
    const isField = activeElement?.matches('input, textarea, [contenteditable]');
    return (
      latest > since || (activeElement !== focus && (isField || !activeElement?.contains(pressed as Element)))
    );
  };
  globalThis.changes = {
    start() {
      since = performance.now();
      focus = document.activeElement;
    },
    async wait(patience, quiet) {
      const begun = performance.now();
      const isOver = () => {
        const now = performance.now();
        return hasChanged() ? now - latest > quiet || now - begun > patience + 2_000 : now - begun > patience;
      };
      while (!isOver()) await new Promise((done) => setTimeout(done, 15));
      return hasChanged();
    },
  };
}

declare global {
  var changes: { start(): void; wait(patience: number, quiet: number): Promise<boolean> };
}

/** One app whose main window works through a plan. */
export class Presser {
  readonly #plan: Plan;
  readonly #app: App;
  readonly #page: Page;
  /** Brings back what the presses so far have changed or deleted. */
  readonly #putBack: () => Promise<void>;
  readonly #isLasting: (id: string) => boolean;
  readonly #loading = new Set<Request>();
  /** What was pressed since the page was opened, for whoever does it again by hand. */
  #trail: string[] = [];
  #failure: string | undefined;
  #boxes = 0;
  #logged: number;
  #fileChoosers = 0;

  constructor(plan: Plan, app: App, kept: { putBack(): Promise<void>; has(id: string): boolean }) {
    this.#plan = plan;
    this.#app = app;
    this.#page = app.page;
    this.#putBack = kept.putBack;
    this.#isLasting = kept.has;
    this.#logged = app.log.length;
    const page = this.#page;
    page.on('console', (message) => {
      const { url } = message.location();
      // An app that is looked at there is somebody else's.
      const isOwn = !url || url.startsWith(new URL(page.url()).origin);
      if (message.type() === 'error' && isOwn) this.#report(`console: ${message.text()} (${url})`);
    });
    page.on('pageerror', (error) => this.#report(`uncaught ${error.stack ?? error.message}`));
    // Without a listener the browser would open one that nobody answers.
    page.on('filechooser', () => this.#fileChoosers++);
    page.on('request', (request) => request.resourceType() !== 'eventsource' && this.#loading.add(request));
    page.on('requestfinished', (request) => this.#loading.delete(request));
    page.on('requestfailed', (request) => this.#loading.delete(request));
  }

  #report(what: string): void {
    const [opened, ...pressed] = this.#trail;
    const fault = `${opened}\n  ${pressed.slice(-4).join('\n  ')}\n  → ${what.slice(0, 700)}`;
    if (this.#plan.faults.has(fault)) return;
    this.#plan.faults.add(fault);
    console.log(`\n${fault}\n`);
  }

  async run(): Promise<void> {
    await this.#page.addInitScript(noteChanges);
    const plan = this.#plan;
    plan.busy++;
    let here: Place | undefined;
    for (;;) {
      const seen = here && (await this.#lookAround(here));
      const next = seen?.next ?? (await this.#elsewhere());
      if (!next) return;
      here = next;
      const page = pageOf(this.#page.url());
      if (!next.key) continue;
      if (await this.#press(next.key, seen?.sight)) here = this.#placeAfter(next, next.key, page);
      else if (seen) plan.putBack(next);
    }
  }

  /** What is left to press here. Something may still be on its way, or wait behind what is open. */
  async #lookAround(here: Place) {
    for (const first of [() => {}, () => this.#rest(), () => this.#close()]) {
      await first();
      const sight = await this.#look();
      const page = pageOf(this.#page.url());
      this.#plan.add(here, page, sight);
      const next = this.#plan.next(page, sight);
      if (next) return { next, sight };
    }
    return undefined;
  }

  async #close(): Promise<void> {
    this.#trail.push('Escape');
    await this.#page.keyboard.press('Escape');
    await this.#changes(0);
  }

  /** Goes to what is left in another place, once there is something. */
  async #elsewhere() {
    const plan = this.#plan;
    plan.busy--;
    let next = plan.next();
    while (!next && plan.busy > 0) {
      await sleep(50);
      next = plan.next();
    }
    if (!next) return undefined;
    plan.busy++;
    await this.#goTo(next).catch((error) => this.#report(`can’t be opened: ${error}`));
    return next;
  }

  /** A new page with an address that stays is a place of its own. */
  #placeAfter({ address, way }: Place, key: string, before: string): Place {
    const now = pathOf(this.#page.url());
    if (pageOf(now) !== before && [...now.matchAll(ID)].every(([id]) => this.#isLasting(id))) {
      this.#plan.pages.add(pageOf(now));
      return { address: now, way: [] };
    }
    return { address, way: [...way, key] };
  }

  async #goTo({ address, way }: Place): Promise<void> {
    await this.#putBack();
    this.#trail = [`On ${address}`];
    const url = new URL(address, this.#page.url()).href;
    for (let tries = 1; ; tries++) {
      try {
        // What it frames may take long, or never come.
        await this.#page.goto(url, { waitUntil: 'commit' });
        break;
      } catch (error) {
        // The owner is asked whether to leave what isn't saved, and the page loads anew by that.
        if (tries === 5) throw error;
        await this.#answerBoxes();
        await this.#rest();
      }
    }
    await this.#rest();
    for (const key of way) if (!(await this.#press(key))) return;
  }

  /** Waits until the page stays as it is; answers whether it has changed, for which it has `patience`. */
  #changes(patience: number, quiet = QUIET_MS): Promise<boolean> {
    return this.#page
      .evaluate(([first, then]) => changes.wait(first!, then!), [patience, quiet])
      .catch(() => true);
  }

  /** Waits until everything that the page asked for is there and shown. */
  async #rest(quiet = 200): Promise<void> {
    const until = Date.now() + PATIENCE_MS;
    if (quiet) await this.#changes(0, quiet);
    while (this.#loading.size > 0 && Date.now() < until) await this.#changes(0, 50);
  }

  async #look(): Promise<Sight> {
    const sight = sightOf((await this.#page.ariaSnapshotJSON({ mode: 'ai' })) as unknown as Told[]);
    const failure = sight.texts.find((text) => FAILED.test(text));
    if (failure && failure !== this.#failure) this.#report(`the page says “${failure}”`);
    this.#failure = failure;
    return sight;
  }

  /** Presses what has that name now. Answers whether there was anything. */
  async #press(key: string, seen?: Sight): Promise<boolean> {
    if (key === FILL) return this.#fill(seen ?? (await this.#look()));
    const until = Date.now() + PATIENCE_MS;
    let [sight, isGone, isClosed] = [seen, Boolean(seen), false];
    for (;;) {
      const ref = (sight ?? (await this.#look())).controls.get(key);
      sight = undefined;
      const target = ref && this.#page.getByRef(ref);
      // It may be drawn anew just now.
      const spot = target ? await target.evaluate(spotOf, null, { timeout: 2_000 }).catch(String) : GONE;
      if (target && typeof spot !== 'string') {
        this.#note(key);
        await this.#act(target, spot).catch((error) => this.#report(`can’t be pressed: ${error}`));
        await this.#answerBoxes();
        return true;
      }
      if ((spot === GONE && isGone) || (spot === BEHIND && isClosed)) return false;
      isGone ||= spot === GONE;
      isClosed ||= spot === BEHIND;
      if (Date.now() > until) {
        this.#note(key);
        this.#report(`can’t be pressed: ${spot}`);
        return false;
      }
      await (spot === BEHIND ? this.#close() : this.#rest());
    }
  }

  #note(key: string): void {
    this.#trail.push(key);
    this.#plan.presses++;
  }

  async #fill({ fields }: Sight): Promise<boolean> {
    this.#note(FILL);
    for (const ref of fields.values()) {
      const field = this.#page.getByRef(ref);
      const patience = { timeout: 2_000 };
      // One can make way for the next.
      const example = await field.evaluate(exampleFor, null, patience).catch(() => null);
      if (example) await field.fill(example, patience).catch(() => {});
    }
    await this.#rest(QUIET_MS);
    return true;
  }

  async #act(target: ReturnType<Page['getByRef']>, spot: { x: number; y: number } | null) {
    const { mouse } = this.#page;
    const before = await this.#outside();
    if (spot) await mouse.move(spot.x, spot.y);
    await this.#page.evaluate(() => changes.start());
    if (spot) await mouse.down();
    if (spot) await mouse.up();
    else await target.press('Enter');
    const until = Date.now() + PATIENCE_MS;
    while (Date.now() < until) {
      if ((await this.#changes(300)) || (await this.#outside()) !== before) return this.#rest(0);
    }
    this.#report('nothing happened');
  }

  async #answerBoxes(): Promise<void> {
    const { desktop } = this.#app;
    for (const { kind, title, message, buttons } of (await desktop.dialogs()).slice(this.#boxes)) {
      this.#boxes++;
      if (kind === 'error') this.#report(`a box says “${title} ${message}”`);
      else await desktop.answerDialog(buttons?.includes(LEAVE) ? { button: LEAVE } : { cancel: true });
    }
    const log = this.#app.log.slice(this.#logged);
    this.#logged += log.length;
    const error = /.*uncaught[\s\S]*|.*\n\s+at .*:\d+:\d+[\s\S]*/.exec(log);
    if (error) this.#report(`the app printed ${error[0]}`);
  }

  /** What a press can lead to outside of the page. */
  async #outside(): Promise<string> {
    const { desktop, cloud } = this.#app;
    const [opened, clipboard, windows, boxes] = await Promise.all([
      desktop.opened(),
      desktop.clipboard(),
      desktop.windows(),
      desktop.dialogs(),
    ]);
    const shown = windows.map(({ id, visible }) => `${id} ${visible}`);
    return JSON.stringify([
      this.#fileChoosers,
      opened.length,
      clipboard,
      shown,
      boxes.length,
      cloud.requests.list().at(-1)?.n,
    ]);
  }
}
