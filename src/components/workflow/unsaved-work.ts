import { toast } from 'sonner';

const TRIES = 3;
const PAUSE_MS = 2_000;
let last: Promise<unknown> = Promise.resolve();

/** For an editor that is left: goes on saving, and says so when it can't be done. `save` tells whether all is saved. */
export function keepSaving(save: () => Promise<boolean>): Promise<void> {
  const work = (async () => {
    for (let i = 0; i < TRIES; i++) {
      if (i > 0) await new Promise((done) => setTimeout(done, PAUSE_MS));
      if (await save().catch(() => false)) return;
    }
    toast.error('The last changes of a workflow couldn’t be saved. Open it again to see what is there.');
  })();
  last = Promise.all([last, work]);
  return work;
}

/** Resolves when nothing is left to save; whoever reads a workflow before that gets an old one. */
export const allSaved = () => last;
