import type { MenuItemConstructorOptions } from '@/desktop/runtime';

const PAYMENT_HOST = 'stripe.com';
const TOGGLE_DEVTOOLS_LABEL = 'Toggle Developer Tools';

export type WindowOpenRule =
  /** The payment provider's check hands its result back to the page that opened it. */
  | { open: 'payment'; width: number; height: number }
  /** One of the app's own pages, which no browser reaches. */
  | { open: 'page'; path: string }
  | { open: 'browser' }
  | { open: 'nothing' };

/** What becomes of a page's wish to open a window. `features` is the third argument of `window.open`. */
export function windowOpenRule(url: string, features: string, ownOrigin: string): WindowOpenRule {
  if (!opensInBrowser(url)) return { open: 'nothing' };
  const { hostname, origin } = new URL(url);
  if (origin === ownOrigin) return { open: 'page', path: url.slice(origin.length) };
  if (hostname !== PAYMENT_HOST && !hostname.endsWith(`.${PAYMENT_HOST}`)) return { open: 'browser' };
  const size = (name: string) => Number(new RegExp(`${name}=(\\d+)`).exec(features)?.[1]);
  return { open: 'payment', width: size('width') || 480, height: size('height') || 720 };
}

export function opensInBrowser(url: string): boolean {
  return URL.canParse(url) && /^https?:$/.test(new URL(url).protocol);
}

/** What the system may be asked to open for a page: web pages and letters, never files or programs. */
export function isExternalAddress(url: unknown): url is string {
  return typeof url === 'string' && (opensInBrowser(url) || /^mailto:[^\s]+$/i.test(url));
}

/** A path of the app's own pages, never the start of another address. */
export function isAppRoute(path: unknown): path is string {
  return typeof path === 'string' && /^\/(?![/\\])/.test(path);
}

/** Developer tools exist only where the app is being developed. */
export function areDeveloperToolsEnabled(isPackaged: boolean, runMode = process.env.NODE_ENV): boolean {
  return !isPackaged && runMode === 'development';
}

/** The same menu without its developer-tools items, and so without their keys. */
export function removeDeveloperToolsMenuItems(
  menu: readonly MenuItemConstructorOptions[],
): MenuItemConstructorOptions[] {
  return menu
    .filter(({ role, label }) => role?.toLowerCase() !== 'toggledevtools' && label !== TOGGLE_DEVTOOLS_LABEL)
    .map((item) =>
      Array.isArray(item.submenu) ? { ...item, submenu: removeDeveloperToolsMenuItems(item.submenu) } : item,
    );
}
