import { runInNewContext } from 'node:vm';
import type { DesktopWindow } from './platform/desktop-types';

/** The first window whose title or application contains the text, or whose title matches it as an expression. */
export function findWindow(windows: readonly DesktopWindow[], text: string): DesktopWindow {
  const part = text.toLowerCase();
  const matches = expression(text);
  const found = windows.find(
    ({ title, owner }) =>
      title.toLowerCase().includes(part) || owner.toLowerCase().includes(part) || matches(title),
  );
  if (!found) throw new Error(`No window found matching title: "${text}"`);
  return found;
}

/**
 * An expression can take years for a title that was made for it. Titles come from web pages, expressions from agents.
 * The clock runs on while a busy computer does something else, so the limit is far above what an honest one needs, until
 * it has been reached once.
 */
function expression(text: string): (title: string) => boolean {
  if (!/[\\^$.*+?()[\]{}|]/.test(text)) return () => false;
  let timeout = 1_000;
  return (title) => {
    try {
      return runInNewContext('new RegExp(text, "i").test(title)', { text, title }, { timeout });
    } catch {
      timeout = 50; // It is none, or it took too long.
      return false;
    }
  };
}
