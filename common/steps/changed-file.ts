/** What became of one file in a turn. */
export interface ChangedFile {
  path: string;
  status: string;
  /** Absent where there are no lines to count, as in a picture. */
  additions?: number;
  deletions?: number;
}
