import { orCallerGone } from './for-caller';

/**
 * Before the owner is asked to allow something, agents stop whatever they are doing with mouse and keyboard: an Enter
 * that is held down, or the rest of a text, would answer in the owner's place.
 */
let turn = new AbortController();

/** What agents do with mouse and keyboard ends when this is aborted, also because nobody waits for it any more. */
export const agentsTurn = (): AbortSignal => orCallerGone(turn.signal);

export function takeHandsOff(): void {
  const ending = turn;
  turn = new AbortController();
  ending.abort(
    new Error(
      'This was interrupted, because the owner is being asked to allow something. Try again once that is answered.',
    ),
  );
}

let openBoxes = 0;

/** Puts a question of the system to the owner. All who do it go through here, or an agent could press the button. */
export async function withHandsOff<T>(box: () => Promise<T>): Promise<T> {
  openBoxes += 1;
  takeHandsOff();
  try {
    return await box();
  } finally {
    openBoxes -= 1;
  }
}

/** Whether a box waits for the owner now. */
export const isBoxOpen = () => openBoxes > 0;
