import { toast } from 'sonner';
import { CloudError, isUnanswered } from '@/src/actions/cloud-error';
import { personHere } from '@/src/quarn-client/remembered-person';

const TRIES = 3;
const PAUSE_MS = 2_000;

export const RUNS_WITHOUT_CHANGES =
  'Your last changes aren’t saved yet, so the run would do without them. Try again soon.';

interface Saver {
  flush(): Promise<unknown>;
  /** Nothing waits, and nothing is on its way. */
  readonly isSettled: boolean;
  readonly person: string;
  /** Why what waits wasn't saved. */
  readonly failure: unknown;
}

/** What editors that were left still have to save, and the workflow of each. */
const left = new Map<Saver, string>();

const pause = () => new Promise((done) => setTimeout(done, PAUSE_MS));

/** Nobody answered, or nobody was signed in. */
const canPass = (failure: unknown) =>
  isUnanswered(failure) || (failure instanceof CloudError && failure.status === 401);

async function isSaved(saver: Saver): Promise<boolean> {
  await saver.flush();
  return saver.isSettled;
}

/** For an editor that is left: goes on saving until the service has taken it all, and says so when it refuses. */
export async function keepSaving(workflowId: string, saver: Saver): Promise<void> {
  left.set(saver, workflowId);
  let refusals = 0;
  // Whoever was signed out goes on once they are back. Nothing is saved in another's name.
  while (['', saver.person].includes(personHere()) && !(await isSaved(saver))) {
    if (!canPass(saver.failure)) refusals++;
    if (refusals === TRIES) {
      toast.error('The last changes of a workflow couldn’t be saved. Open it again to see what is there.');
      break;
    }
    await pause();
  }
  left.delete(saver);
}

/**
 * Saves what is left of a workflow: whoever reads or runs it before that gets an old one. False when nobody answers; what was
 * refused for good isn't waited for.
 */
export async function allSaved(workflowId: string): Promise<boolean> {
  for (const [saver, of] of left) {
    if (of !== workflowId) continue;
    while (left.has(saver) && !(await isSaved(saver))) {
      if (canPass(saver.failure)) return false;
      await pause();
    }
  }
  return true;
}
