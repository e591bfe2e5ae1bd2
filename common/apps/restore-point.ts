/** A state of a folder that was kept, to go back to. */
export interface RestorePoint {
  /** The commit. */
  ref: string;
  /** ISO time. */
  at: string;
  /** What was asked for next. */
  label: string;
}
