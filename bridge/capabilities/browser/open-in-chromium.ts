import { spawn } from 'node:child_process';
import { type InstalledBrowser, listChromiumBrowsers } from './chromium-browsers';

/** Each browser's own page of extensions is at an address that only it knows. */
const EXTENSIONS_SCHEME: Readonly<Record<string, string>> = {
  edge: 'edge',
  brave: 'brave',
  vivaldi: 'vivaldi',
  opera: 'opera',
};

/**
 * Opens an address in one browser, whichever is the owner's default. False when it isn't there or doesn't start. The
 * address comes from a page, so it may be nothing but the address of another one.
 */
export function openInChromium(id: string, url: string): boolean {
  const browser = listChromiumBrowsers().find((each) => each.id === id);
  return /^https?:\/\//.test(url) && browser !== undefined && open(browser, url);
}

/** Where the owner sees and adds extensions, in the browser that they most likely live in. */
export function openChromiumExtensionsPage(): boolean {
  const [browser] = listChromiumBrowsers();
  return browser !== undefined && open(browser, `${EXTENSIONS_SCHEME[browser.id] ?? 'chrome'}://extensions`);
}

const open = ({ opener: [program, ...args] }: InstalledBrowser, url: string) =>
  startForOwner(program, [...args, url]);

/** Starts the owner's browser for the owner: it outlives this app. */
export function startForOwner(program: string, args: string[]): boolean {
  try {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' });
    child.on('error', (error) => console.warn('[browser] The browser did not start:', error));
    child.unref();
    return true;
  } catch (error) {
    console.warn('[browser] The browser did not start:', error);
    return false;
  }
}
