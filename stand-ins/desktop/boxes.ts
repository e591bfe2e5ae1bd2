/*
 * Shows a message, an error or a path picker as a small page in a window of its own, and turns
 * what the person does there into an answer. The page is built as one text and loaded from a data
 * URL; a script run in it then reports which button was pressed and what was typed. That report
 * races against the window's closing, and whichever comes first decides the answer.
 */
import { BrowserWindow } from './windows';

/** A box or picker that was shown. */
export interface ShownDialog {
  kind: 'message' | 'open' | 'save' | 'error';
  title?: string;
  message?: string;
  detail?: string;
  buttons?: string[];
  options?: object;
}

/** What a person would do: press a button (by its text), choose paths, or close the box. */
export type DialogAnswer = { button: string } | { paths: string[] } | { cancel: true };

/**
 * Line breaks come last, since a `<br>` put in earlier would be escaped itself. `a<b` becomes
 * `a&#60;b`.
 */
const html = (text = '') =>
  text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`).replace(/\n/g, '<br>');

const STYLE = `
  :root { color-scheme: light dark; font: 14px/1.5 system-ui, sans-serif }
  body { margin: 24px } h1 { font-size: 15px; margin: 0 0 8px } p { margin: 0 0 16px }
  textarea { box-sizing: border-box; width: 100%; font: inherit }
  footer { display: flex; gap: 8px; justify-content: end; margin-top: 16px }
  button { font: inherit; padding: 4px 16px }`;

/** Puts a box to the person at the display. A browser has no pickers of its own, so paths are typed. */
export async function showBox(dialog: ShownDialog): Promise<DialogAnswer> {
  const picks = dialog.kind === 'open' || dialog.kind === 'save';
  const buttons = picks ? ['Cancel', 'Choose'] : (dialog.buttons ?? ['OK']);
  const page = `<!doctype html><meta charset="utf-8"><title>${html(dialog.title || 'Brimlet')}</title>
    <style>${STYLE}</style><h1>${html(dialog.message || dialog.title)}</h1><p>${html(dialog.detail)}</p>
    ${picks ? '<label>Full path, one on each line<textarea rows="3" autofocus></textarea></label>' : ''}
    <footer>${buttons.map((text) => `<button>${html(text)}</button>`).join('')}</footer>`;

  const window = new BrowserWindow({ width: 480, height: picks ? 300 : 240, alwaysOnTop: true });
  // Listens before the load begins, so that a window closed meanwhile isn't missed.
  const closed = new Promise<undefined>((done) => window.once('closed', () => done(undefined)));
  await Promise.race([
    closed,
    window.loadURL(`data:text/html;base64,${Buffer.from(page).toString('base64')}`),
  ]);
  const pressed = window.webContents.executeJavaScript(`new Promise((done) => {
    document.querySelectorAll('button').forEach((button, index) => {
      button.onclick = () => done([index, document.querySelector('textarea')?.value ?? '']);
    });
  })`) as Promise<[number, string]>;
  const answer = await Promise.race([closed, pressed]);
  window.destroy();
  if (!answer) return { cancel: true };
  const [index, typed] = answer;
  if (!picks) return { button: buttons[index] ?? '' };
  // An empty array adds nothing in `flatMap`, so blank lines drop out: ` /a `, an empty line and
  // `/b` give `/a` and `/b`.
  const paths = typed.split('\n').flatMap((line) => line.trim() || []);
  // Index 0 is Cancel; Choose with nothing typed counts as cancelling too.
  return index === 0 || paths.length === 0 ? { cancel: true } : { paths };
}
