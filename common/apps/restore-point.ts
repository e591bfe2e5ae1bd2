/** A state of a folder that was kept, to go back to. */
export interface RestorePoint {
  /** The commit. */
  ref: string;
  /** ISO time. */
  at: string;
  /** What was asked for next. */
  label: string;
}

/** A return to such a state. */
export interface Restored {
  /** The commit that records it. */
  restoredTo?: string;
  /** What was there before, to go back to in turn. */
  savedAs: string;
  filesChanged?: number;
  /** Files among them that people had worked on since. */
  byHand?: string[];
}
