import { showBox } from '@/desktop/boxes';

interface Question {
  message: string;
  detail: string;
  /** The button that allows it. */
  yes: string;
}

const open = new Map<string, Promise<boolean>>();

/**
 * Asks in a box of the system, which no page can answer in the owner's place. Two panels that ask the
 * same at once share one box.
 */
export function askInBox(question: Question): Promise<boolean> {
  const key = JSON.stringify(question);
  const asked = open.get(key) ?? ask(question).finally(() => open.delete(key));
  open.set(key, asked);
  return asked;
}

async function ask({ message, detail, yes }: Question): Promise<boolean> {
  const response = await showBox({
    type: 'warning',
    message,
    detail,
    buttons: [yes, 'Cancel'],
    defaultId: 1,
    cancelId: 1,
    noLink: true,
  });
  return response === 0;
}
