import { chmodSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page, Request } from 'playwright-core';
import type { DrivenApp } from '@/test/app-driver';
import { exampleFor, noteChanges, spotOf } from './in-page';
import { FILL, type Plan, type PressedPlace } from './plan';
import { ID, pageOf, type Sight, sightOf, type Told } from './sight';

/** What a page says instead of showing what it is for. */
const FAILED =
  /can[’']t be (read|loaded|reached)|couldn[’']t (be (read|loaded|previewed)|load)|application error|nothing at this address/i;

/** How long something may take before it counts as not happening. A busy computer is slow, too. */
const PATIENCE_MS = 10_000;
/** What hasn't changed for this long has shown what it had to show. */
const QUIET_MS = 60;
const LEAVE = 'Leave anyway';
const GONE = 'gone';
const BEHIND = 'behind a dialog';

/** What the owner's browser was asked to open, below the home folder. */
const BROWSED = 'opened-in-browser';

/** The owner's browser, for the PATH of the app: nothing that is pressed opens a real one. */
export function fakeBrowser(bin: string): void {
  const program = join(bin, 'google-chrome');
  writeFileSync(program, `#!/bin/sh\necho "$@" >> "$HOME/${BROWSED}"\n`);
  chmodSync(program, 0o755);
}

const pathOf = (url: string) => url.replace(/^\w+:\/\/[^/]+/, '');

/**
 * Presses everything that the main window of an app shows. It looks at each page as a screen reader does, and presses
 * what nobody has pressed before, wherever that leads.
 */
export class Presser {
  readonly #plan: Plan;
  readonly #app: DrivenApp;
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

  constructor(plan: Plan, app: DrivenApp, kept: { putBack(): Promise<void>; has(id: string): boolean }) {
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
    this.#plan.report(fault);
  }

  async run(): Promise<void> {
    await this.#page.addInitScript(noteChanges);
    const plan = this.#plan;
    plan.busy++;
    let here: PressedPlace | undefined;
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
  async #lookAround(here: PressedPlace) {
    for (const first of [() => {}, () => this.#rest(), () => this.#close()]) {
      await first();
      const sight = await this.#look();
      const page = pageOf(this.#page.url());
      this.#plan.add(here, page, sight);
      const next = this.#plan.nextInSight(page, sight);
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
  #placeAfter({ address, way }: PressedPlace, key: string, before: string): PressedPlace {
    const now = pathOf(this.#page.url());
    if (pageOf(now) !== before && [...now.matchAll(ID)].every(([id]) => this.#isLasting(id))) {
      return { address: now, way: [] };
    }
    return { address, way: [...way, key] };
  }

  async #goTo({ address, way }: PressedPlace): Promise<void> {
    await this.#putBack();
    this.#trail = [`On ${address}`];
    const url = new URL(address, this.#page.url()).href;
    const until = Date.now() + PATIENCE_MS;
    for (;;) {
      try {
        // What it frames may take long, or never come.
        await this.#page.goto(url, { waitUntil: 'commit' });
        break;
      } catch (error) {
        // The page saves what it can, its owner is asked about the rest, and it loads anew by that.
        if (Date.now() > until) throw error;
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
    if (failure && failure !== this.#failure) {
      const refused = this.#app.cloud.requests.list().filter(({ status }) => !status || status >= 400);
      const latest = refused.slice(-3).map(({ method, path, status }) => `${method} ${path} ${status}`);
      this.#report(`the page says “${failure}”. The cloud refused last: ${latest.join(', ') || 'nothing'}`);
    }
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
      const spot = target ? await target.evaluate(spotOf, BEHIND, { timeout: 2_000 }).catch(String) : GONE;
      if (target && typeof spot !== 'string') {
        this.#trail.push(key);
        this.#plan.pressed++;
        await this.#act(target, spot).catch((error) => this.#report(`can’t be pressed: ${error}`));
        await this.#answerBoxes();
        return true;
      }
      if ((spot === GONE && isGone) || (spot === BEHIND && isClosed)) return false;
      isGone ||= spot === GONE;
      isClosed ||= spot === BEHIND;
      if (spot !== GONE && Date.now() > until) {
        this.#trail.push(key);
        this.#report(`can’t be pressed: ${spot}`);
        return false;
      }
      await (spot === BEHIND ? this.#close() : this.#rest());
    }
  }

  async #fill({ fields }: Sight): Promise<boolean> {
    this.#trail.push(FILL);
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

  async #act(target: Locator, spot: { x: number; y: number } | null, isAgain = false): Promise<void> {
    const { mouse } = this.#page;
    const before = await this.#outside();
    if (spot) await mouse.move(spot.x, spot.y);
    else await target.focus();
    await this.#page.evaluate(() => changes.start());
    if (spot) await mouse.down();
    if (spot) await mouse.up();
    else await target.press('Enter');
    const until = Date.now() + PATIENCE_MS;
    while (Date.now() < until) {
      if ((await this.#changes(300)) || (await this.#outside()) !== before) return this.#rest(0);
    }
    // What still loads may have moved it away from under the mouse.
    const now = isAgain ? GONE : await target.evaluate(spotOf, BEHIND, { timeout: 2_000 }).catch(String);
    // One of several that is chosen already stays so.
    const isChosen = isAgain && (await target.getAttribute('aria-pressed')) === 'true';
    if (isChosen) return;
    if (typeof now === 'string') this.#report('nothing happened');
    else await this.#act(target, now, true);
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
    const browsed = statSync(join(this.#app.home, BROWSED), { throwIfNoEntry: false })?.size;
    return JSON.stringify([
      this.#fileChoosers,
      browsed,
      opened.length,
      clipboard,
      shown,
      boxes.length,
      cloud.requests.list().at(-1)?.n,
    ]);
  }
}
