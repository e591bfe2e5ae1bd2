/** A state of a folder that was kept, to go back to. */
export interface RestorePoint {
  /** The commit. */
  ref: string;
  /** ISO time. */
  at: string;
  /** What was asked for next. */
  label: string;
}

/** So much of a label is kept with a state, and listed again. */
export const LABEL_KEPT = 60;

/** The label of what somebody went back from: nothing was asked for then. */
export const GOING_BACK = 'going back';

/** What came after a listed state: a request as it was written, with a sign where the rest of it is missing. */
export const listedLabel = (label: string) =>
  label === GOING_BACK ? label : `“${label}${label.length < LABEL_KEPT ? '' : '…'}”`;

/** A return to such a state. */
export interface Restored {
  /** The commit that records it. */
  restoredTo?: string;
  /** What was there before, to go back to in turn. */
  savedAs: string;
  filesChanged?: number;
  /** Files among them that people had worked on since. */
  byHand?: string[];
  /** Those that were different then, and stay as they are: each has a history of its own. */
  submodules?: string[];
  /** An agent is in the middle of changing it, and goes on. */
  isWorkedOn?: boolean;
}
