/*
 * Keeps application menus, context menus and tray icons as plain objects that code can read and
 * operate without a screen. A template becomes a `Menu` of `MenuItem`s, and items with submenus
 * build further menus in the same way, including the standard ones that a role brings along.
 * `choose` walks down by label and ends in an item's `click`, which updates its mark, carries out
 * its role and then calls the app's handler. Static fields keep the application menu, the last
 * popup and the living trays.
 */
import { EventEmitter } from 'node:events';
import type { MenuItemConstructorOptions } from 'electron';
import { app } from './app';
import type { NativeImage } from './native-image';
import { screen } from './screen';
import { BrowserWindow } from './windows';

/**
 * Submenus can be given as templates or finished menus, and a role is any string, since it is only
 * looked up in the tables below.
 */
type Template = Omit<MenuItemConstructorOptions, 'submenu' | 'role'> & {
  role?: string;
  submenu?: Menu | Template[];
};

/**
 * Parameters of type never let a handler with any parameter types fit; the price is the casts in
 * `click`.
 */
type Click = (item: never, window: never, event: never) => void;

const separator: Template = { type: 'separator' };
/**
 * Makes a template of role names, with '-' for a line: items('undo', '-') gives the role undo and
 * a separator.
 */
const items = (...roles: string[]): Template[] => roles.map((role) => (role === '-' ? separator : { role }));

/** Menus that the system brings along under one name. */
const STANDARD: Record<string, { label: string; submenu: Template[] }> = {
  appmenu: {
    label: 'Brimlet',
    submenu: items('about', '-', 'services', '-', 'hide', 'hideOthers', 'unhide', '-', 'quit'),
  },
  filemenu: { label: 'File', submenu: items(process.platform === 'darwin' ? 'close' : 'quit') },
  editmenu: {
    label: 'Edit',
    submenu: items('undo', 'redo', '-', 'cut', 'copy', 'paste', 'delete', '-', 'selectAll'),
  },
  viewmenu: {
    label: 'View',
    submenu: items(
      'reload',
      'forceReload',
      'toggleDevTools',
      '-',
      'resetZoom',
      'zoomIn',
      'zoomOut',
      '-',
      'togglefullscreen',
    ),
  },
  windowmenu: { label: 'Window', submenu: items('minimize', 'zoom', 'close') },
};

const LABELS: Record<string, string> = {
  toggledevtools: 'Toggle Developer Tools',
  togglefullscreen: 'Toggle Full Screen',
  resetzoom: 'Actual Size',
  forcereload: 'Force Reload',
};

/** What choosing an item with a role does. Roles that only the system can carry out do nothing. */
const ROLES: Record<string, (window: BrowserWindow | null) => void> = {
  // Keys are in lower case because `MenuItem` lowers the role before the lookup. The window is
  // null when none has the focus, and then the window roles do nothing.
  quit: () => app.quit(),
  close: (window) => window?.close(),
  minimize: (window) => window?.minimize(),
  reload: (window) => window?.reload(),
  // Takes the same path as a plain reload.
  forcereload: (window) => window?.reload(),
  togglefullscreen: (window) => window?.setFullScreen(!window.isFullScreen()),
};

/**
 * Makes a label from a role's own spelling: 'selectAll' becomes 'select All' and then 'Select
 * All'. It needs the capitals, so it must get the role before it is lowered.
 */
const words = (role: string) =>
  role.replace(/([A-Z])/g, ' $1').replace(/^./, (letter) => letter.toUpperCase());

export class MenuItem {
  readonly id: string;
  readonly label: string;
  readonly type: string;
  readonly role: string | undefined;
  readonly accelerator: string | null;
  readonly sublabel: string;
  readonly submenu: Menu | undefined;
  enabled: boolean;
  visible: boolean;
  checked: boolean;
  readonly #click: Click | undefined;

  constructor(options: Template) {
    // Roles match in any case: 'editMenu' and 'editmenu' both find the standard Edit menu.
    const role = options.role?.toLowerCase();
    const standard = role ? STANDARD[role] : undefined;
    // A submenu of the caller's own replaces the standard one as a whole; the two aren't merged.
    const submenu = options.submenu ?? standard?.submenu;
    this.role = role;
    this.id = options.id ?? '';
    // The caller's label comes first, then the standard menu's, then the table, then words made
    // from the role. 'toggleDevTools' is found in the table, while 'hideOthers' becomes 'Hide
    // Others'. Without a role the label is empty.
    this.label =
      options.label ?? standard?.label ?? (role ? (LABELS[role] ?? words(options.role ?? '')) : '');
    // Building the submenu comes back to this constructor for each of its items, so nesting can go
    // to any depth.
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : submenu;
    this.type = options.type ?? (this.submenu ? 'submenu' : 'normal');
    this.accelerator = options.accelerator ?? null;
    this.sublabel = options.sublabel ?? '';
    this.enabled = options.enabled ?? true;
    this.visible = options.visible ?? true;
    this.checked = options.checked ?? false;
    this.#click = options.click;
  }

  /**
   * Does what choosing the item does, without looking at `enabled` or `visible`: `choose` checks
   * those first.
   */
  click(): void {
    const window = BrowserWindow.getFocusedWindow();
    // Changed before the handler runs, so the handler reads the new state from the item.
    if (this.type === 'checkbox') this.checked = !this.checked;
    if (this.type === 'radio') this.checked = true;
    // A role without an entry in the table is skipped, and a handler given beside a role runs as
    // well.
    if (this.role) ROLES[this.role]?.(window);
    this.#click?.(this as never, window as never, {} as never);
  }
}

/** What a test sees of a menu. */
export interface MenuData {
  label: string;
  enabled: boolean;
  checked: boolean;
  accelerator: string | null;
  submenu?: MenuData[];
}

/** A menu as data: nobody sees it, but everything in it can be chosen. */
export class Menu extends EventEmitter {
  static #application: Menu | null = null;
  static buildFromTemplate(template: (Template | MenuItem)[]): Menu {
    const menu = new Menu();
    // A finished item is taken as it is, so a change to it shows in the menu.
    for (const item of template) menu.append(item instanceof MenuItem ? item : new MenuItem(item));
    return menu;
  }
  static setApplicationMenu(menu: Menu | null): void {
    Menu.#application = menu;
  }
  static getApplicationMenu = () => Menu.#application;

  readonly items: MenuItem[] = [];

  append(item: MenuItem): void {
    this.items.push(item);
  }
  insert(position: number, item: MenuItem): void {
    this.items.splice(position, 0, item);
  }
  /**
   * Searches depth first: an item's submenu is looked through before its next sibling, and the
   * first match wins when an id occurs twice.
   */
  getMenuItemById(id: string): MenuItem | null {
    for (const item of this.items) {
      const found = item.id === id ? item : item.submenu?.getMenuItemById(id);
      if (found) return found;
    }
    return null;
  }
  popup(): void {
    // Recorded before the event, so a listener already finds this menu in `lastPopup`.
    Menu.lastPopup = this;
    this.emit('menu-will-show', {});
  }
  closePopup(): void {
    this.emit('menu-will-close', {});
  }
  /** For tests: the context menu that was opened last. */
  static lastPopup: Menu | undefined;

  /**
   * A snapshot: hidden items are left out, a separator is labelled '-', and later changes to the
   * items don't reach it.
   */
  data(): MenuData[] {
    return this.items
      .filter((item) => item.visible)
      .map(({ label, type, enabled, checked, accelerator, submenu }) => ({
        label: type === 'separator' ? '-' : label,
        enabled,
        checked,
        accelerator,
        ...(submenu && { submenu: submenu.data() }),
      }));
  }

  /** Chooses the item that the labels lead to, as a person would: only what is there and enabled. */
  choose([label, ...below]: string[]): void {
    // With ['Edit', 'Copy'], this finds Edit here and Copy in its submenu by the call below.
    // Labels must match exactly, and the first visible one counts.
    const item = this.items.find((candidate) => candidate.visible && candidate.label === label);
    if (!item) {
      const offered = this.items.map((candidate) => candidate.label).filter(Boolean);
      throw new Error(`The menu has no "${label}". It offers: ${offered.join(', ')}.`);
    }
    if (!item.enabled) throw new Error(`"${label}" is disabled.`);
    // The last label is clicked, even if its item has a submenu.
    if (below.length === 0) item.click();
    else if (item.submenu) item.submenu.choose(below);
    else throw new Error(`"${label}" has no submenu.`);
  }
}

/** The icon beside the clock, as data. */
export class Tray extends EventEmitter {
  /**
   * Holds each tray from its construction until `destroy`, so one that the app no longer refers to
   * can still be found.
   */
  static readonly all = new Set<Tray>();
  image: NativeImage | string;
  menu: Menu | null = null;
  tooltip = '';
  #title = '';
  #destroyed = false;

  constructor(image: NativeImage | string) {
    super();
    this.image = image;
    Tray.all.add(this);
  }

  setImage(image: NativeImage | string): void {
    this.image = image;
  }
  setToolTip(text: string): void {
    this.tooltip = text;
  }
  setTitle(title: string): void {
    this.#title = title;
  }
  getTitle = () => this.#title;
  setContextMenu(menu: Menu | null): void {
    this.menu = menu;
  }
  popUpContextMenu(menu?: Menu): void {
    // A menu passed here stays the tray's menu afterwards.
    if (menu) this.menu = menu;
    this.menu?.popup();
  }
  closeContextMenu(): void {
    this.menu?.closePopup();
  }
  setIgnoreDoubleClickEvents(): void {}
  getBounds() {
    // A made-up place, 200 from the right edge of the primary display: one that starts at 0 and is
    // 1920 wide gives x = 1720.
    const { bounds } = screen.getPrimaryDisplay();
    return { x: bounds.x + bounds.width - 200, y: bounds.y, width: 24, height: 24 };
  }
  isDestroyed = () => this.#destroyed;
  destroy(): void {
    this.#destroyed = true;
    Tray.all.delete(this);
    this.removeAllListeners();
  }
}
