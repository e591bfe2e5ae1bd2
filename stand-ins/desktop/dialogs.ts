/*
 * Shows message, file and error boxes, or lets a program answer them in place of a person. What
 * needs an answer goes through `ask`, which records the box and takes the first source it finds:
 * an answer given in advance, a program that attends, a box on the screen, or, when headless, an
 * immediate cancel. The `show` methods then translate that answer into what Electron returns.
 */
import type {
  Dialog,
  MessageBoxOptions,
  MessageBoxReturnValue,
  OpenDialogOptions,
  OpenDialogReturnValue,
  SaveDialogOptions,
  SaveDialogReturnValue,
} from 'electron';
import { type DialogAnswer, type ShownDialog, showBox } from './boxes';
import { runtime } from './runtime';

const shown: ShownDialog[] = [];
/**
 * Answers without a box wait here, and boxes without an answer wait in `waiting`. Each side looks
 * in the other's queue first, so at most one of the two is filled, and both are served oldest
 * first.
 */
const answers: DialogAnswer[] = [];
const waiting: ((answer: DialogAnswer) => void)[] = [];

/** For tests: the boxes shown so far, and the answer to the one that is open or comes next. */
export const dialogControl = {
  /** Somebody is there to answer; without anybody every box counts as closed at once. */
  attended: false,
  shown: () => shown,
  answer(answer: DialogAnswer): void {
    const open = waiting.shift();
    if (open) open(answer);
    else answers.push(answer);
  },
};

function ask(dialog: ShownDialog): Promise<DialogAnswer> {
  shown.push(dialog);
  // Comes before the check of `attended`, so a prepared answer also counts when nobody attends.
  const answer = answers.shift();
  if (answer) return Promise.resolve(answer);
  if (dialogControl.attended) return new Promise((done) => waiting.push(done));
  if (!runtime.headless) return showBox(dialog);
  const { title = '', message = '', detail = '' } = dialog;
  console.warn(
    `[desktop] Nobody can answer this ${dialog.kind} box, so it was closed:`,
    title,
    message,
    detail,
  );
  return Promise.resolve({ cancel: true });
}

/** Every call comes with or without the window it belongs to. */
const optionsOf = <O>(args: unknown[]): O => args.at(-1) as O;

export const dialog = {
  async showMessageBox(...args: unknown[]): Promise<MessageBoxReturnValue> {
    if (process.platform === 'darwin' && args.length < 2)
      throw new Error('A Mac stands still until a box without a window is answered. Give it one.');
    const { title, message, detail, buttons = ['OK'], cancelId } = optionsOf<MessageBoxOptions>(args);
    const answer = await ask({ kind: 'message', title, message, detail, buttons });
    // What closing the box means: `cancelId`, else the first button called cancel or no, else the
    // first of all. ['Save', 'Cancel'] gives 1, and ['OK'] finds -1, which is raised to 0.
    const closed =
      cancelId ??
      Math.max(
        0,
        buttons.findIndex((text) => /^(cancel|no)$/i.test(text)),
      );
    if (!('button' in answer)) return { response: closed, checkboxChecked: false };
    const response = buttons.indexOf(answer.button);
    // The one who showed the box gets this error, not the one who gave the wrong answer.
    if (response < 0) throw new Error(`The box has no "${answer.button}". It offers: ${buttons.join(', ')}.`);
    return { response, checkboxChecked: false };
  },

  async showOpenDialog(...args: unknown[]): Promise<OpenDialogReturnValue> {
    const options = optionsOf<OpenDialogOptions>(args);
    const answer = await ask({ kind: 'open', title: options.title, message: options.message, options });
    const filePaths = 'paths' in answer ? answer.paths : [];
    return { canceled: filePaths.length === 0, filePaths };
  },

  async showSaveDialog(...args: unknown[]): Promise<SaveDialogReturnValue> {
    const options = optionsOf<SaveDialogOptions>(args);
    const answer = await ask({ kind: 'save', title: options.title, message: options.message, options });
    // Only the first path counts. An answer without paths gives '', which is reported as canceled.
    const filePath = 'paths' in answer ? (answer.paths[0] ?? '') : '';
    return { canceled: filePath === '', filePath };
  },

  showErrorBox(title: string, message: string): void {
    console.error(`${title}: ${message}`);
    // An error box expects no answer, so with somebody attending it is only listed. Through `ask`
    // it would wait in the queue and take the answer meant for the next box.
    if (dialogControl.attended || runtime.headless) shown.push({ kind: 'error', title, message });
    else void ask({ kind: 'error', title, message: title, detail: message });
  },
} satisfies Pick<Dialog, 'showMessageBox' | 'showOpenDialog' | 'showSaveDialog' | 'showErrorBox'>;
