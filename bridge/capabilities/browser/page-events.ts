import type { BrowserContext, Dialog } from 'playwright-core';

/**
 * What pages do that no snapshot shows: ask a question, open a tab, hand out a file. An agent that heard nothing of it
 * would take a step for done that the page has not done.
 */
let untold: string[] = [];

/** Nobody can follow up what happened in a browser that is gone. */
export function forgetPageEvents(): void {
  untold = [];
}

/** For a browser that was started for agents. In their own one, owners see all of this themselves. */
export function listenToPages(context: BrowserContext): void {
  context.on('dialog', (dialog) => void answerDialog(dialog).catch(() => {}));
  context.on('page', async (page) => {
    if (await page.opener())
      tell(`The page has opened a new tab: ${quoted(page.url())}. browserSwitchTab leads there.`);
  });
  context.on('download', (download) => {
    tell(
      `The page has offered the file ${quoted(download.suggestedFilename())} from ${quoted(download.url())}. It was not kept: only browserDownload keeps files.`,
    );
    void download.cancel().catch(() => {});
  });
}

async function answerDialog(dialog: Dialog): Promise<void> {
  const words = quoted(dialog.message());
  switch (dialog.type()) {
    case 'beforeunload':
      return dialog.accept();
    case 'confirm':
      tell(
        `The page has asked ${words} and was told no. For a yes, run evalJs with "confirm = () => true" and repeat the step.`,
      );
      break;
    case 'prompt':
      tell(
        `The page has asked ${words} and got no answer. To give one, run evalJs with "prompt = () => 'the answer'" and repeat the step.`,
      );
      break;
    default:
      tell(`The page has said ${words}.`);
  }
  return dialog.dismiss();
}

/** A page may do any of this without end. */
const tell = (sentence: string) => {
  untold = [...untold, sentence].slice(-10);
};

/** The words are the page's. */
const quoted = (words: string) => JSON.stringify(words.slice(0, 500));

/** The answer of a call, with what has happened since the last one. */
export function withPageEvents(answer: unknown): unknown {
  if (untold.length === 0 || typeof answer !== 'object') return answer;
  const pageEvents = untold;
  untold = [];
  return { ...answer, pageEvents };
}
