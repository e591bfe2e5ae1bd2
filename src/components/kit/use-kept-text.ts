import { useState } from 'react';
import { whenPersonLeaves } from '@/src/quarn-client/remembered-person';

type Field = HTMLInputElement | HTMLTextAreaElement;

/** Sought, ticked or chosen: no text to lose. And a secret is never kept. */
const OTHERS = [
  ...['search', 'checkbox', 'radio', 'file', 'range', 'password'].map((type) => `[type=${type}]`),
  '.bm-masked',
].join();

/** By dialog, the texts by the names of their fields; for as long as the window has its page. */
const kept = new Map<string, Map<string, string>>();
whenPersonLeaves(() => kept.clear());

const fieldsOf = (dialog: HTMLElement) =>
  [...dialog.querySelectorAll<Field>('input, textarea')].filter((field) => !field.matches(OTHERS));

const nameOf = (field: Field) =>
  field.getAttribute('aria-label') || field.labels?.[0]?.textContent || field.placeholder;

/** As if somebody had typed it, so that whoever holds the field's text hears of it. */
function write(field: Field, text: string): void {
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set?.call(field, text);
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

/**
 * What was typed in a dialog that was left without an answer stands there again when it opens the next time. It is the same
 * dialog where its heading, what it is about and all that its fields begin with are the same: a text never turns up at another thing.
 */
export function useKeptText() {
  const [text] = useState(() => {
    let id = '';
    const first = new Map<Field, string>();
    const greet = (dialog: HTMLElement) => {
      for (const field of fieldsOf(dialog)) {
        if (first.has(field)) continue;
        first.set(field, field.value);
        const before = kept.get(id)?.get(nameOf(field));
        kept.get(id)?.delete(nameOf(field));
        if (before !== undefined) write(field, before);
      }
    };
    return {
      /** For the dialog's element. */
      watch: (dialog: HTMLElement | null) => {
        if (!dialog) return;
        const begins = fieldsOf(dialog).map((field) => [nameOf(field), field.value]);
        const words = dialog.querySelector('header')?.textContent;
        id = JSON.stringify([location.href, words, dialog.dataset.about, begins]);
        // Some fields come later, and all of them once React is done with this one.
        const observer = new MutationObserver(() => greet(dialog));
        observer.observe(dialog, { childList: true, subtree: true });
        queueMicrotask(() => greet(dialog));
        return () => observer.disconnect();
      },
      keep: () => {
        const typed = [...first].filter(
          ([field, begin]) => field.isConnected && field.value !== begin && field.value !== '',
        );
        kept.set(id, new Map(typed.map(([field]) => [nameOf(field), field.value])));
      },
    };
  });
  return text;
}
