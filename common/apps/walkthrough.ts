/** The main way through an app: some of its pages, in order, with a line about each. */
export interface Walkthrough {
  title: string;
  steps: { route: string; caption: string }[];
  /** Whether the app's team has written one down at all. */
  declared: boolean;
  /** Sentences for the owner about what is wrong or left out. */
  notes: string[];
}

/** `GET /v1/apps/:appId/walkthrough` */
export interface WalkthroughAnswer extends Walkthrough {
  appId: string;
  folder: string | null;
  /** Where the app runs on this computer. */
  previewUrl: string | null;
  caption: string;
}

/** A photographed page, or why there is no picture of it. */
export type RouteShot = { route: string } & ({ dataUri: string } | { error: string });

/** `POST /v1/apps/:appId/walkthrough/capture` */
export interface WalkthroughShots {
  appId: string;
  previewUrl: string;
  shots: RouteShot[];
  caption: string;
}
