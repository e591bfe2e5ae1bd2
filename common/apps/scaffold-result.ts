/** What became of a file that an app was to get, such as one of its tools. */
export interface ScaffoldResult {
  written: boolean;
  /** Why nothing was written, without that being a failure. */
  skipped?: 'already-exists' | 'no-plan' | 'reference-missing';
  /** The main file, relative to the app's folder. */
  path?: string;
  /** Why nothing was written, in words for the owner. */
  detail?: string;
  id?: string;
  channelId?: string;
  backend?: string;
}
