/** What the design board, the daemon and the `brimlet` tool tell each other about a project's design files. */

import type { CanvasAnnotations } from './annotations.pure';
import type { BrandRole } from './brand.pure';
import type { PageOutline } from './page-outline.pure';

// Files on disk

export type DesignKind = 'page' | 'picture';

export interface DesignFile {
  path: string;
  name: string;
  kind: DesignKind;
  /** Milliseconds since the epoch. */
  modifiedAt: number;
  bytes: number;
}

/** A folder that holds design files. */
export interface DesignGroup {
  dir: string;
  name: string;
  /** From the folder that was looked through; "." for that one. */
  relative: string;
  files: DesignFile[];
  modifiedAt: number;
}

export interface DesignFiles {
  root: string;
  groups: DesignGroup[];
}

// Pages on the board

/** A folder whose `design/pages.json` says where pages stand: each app's, and the project's for all other files. */
export interface ManifestHome {
  /** From the project folder, with forward slashes; empty for the project folder itself. */
  home: string;
  manifestPath: string;
  appId?: string;
  appName?: string;
  /** Whether it travels with a repository. What doesn't stays on this computer. */
  syncs: boolean;
}

/** Where something stands on the board. One unit is one CSS pixel of a page at its real size. */
export interface BoardPlace {
  x: number;
  y: number;
  width: number;
  height: number;
}

export interface DesignPage extends BoardPlace {
  id: string;
  title: string;
  /** From the project folder, with forward slashes. */
  file: string;
  home: string;
  syncs: boolean;
  path: string;
  kind: DesignKind;
  /** The board names a file that is gone. */
  missing?: true;
  modifiedAt?: number;
  /** While it is shown: when a stylesheet or script that it shares with others was last changed. */
  lookAt?: number;
}

export interface PagesRead {
  root: string;
  pages: DesignPage[];
  /** "folder" while nobody has arranged anything: the pages then stand in one column. */
  source: 'folder' | 'manifest';
  homes: ManifestHome[];
}

/** `GET /v1/design-pages` */
export interface BoardRead extends PagesRead {
  annotations: CanvasAnnotations;
}

/** `POST /v1/design-pages/blank` */
export interface PageCreated extends PagesRead {
  created: DesignPage;
  /** Where it went. */
  home: ManifestHome;
}

/** `PATCH /v1/design-pages` */
export interface PageRenamed extends PagesRead {
  renamed: DesignPage;
}

/** `DELETE /v1/design-pages` */
export interface PageDeleted extends PagesRead {
  deleted: Pick<DesignPage, 'id' | 'title' | 'file'>;
}

/** `PUT /v1/design-pages` */
export interface PagesWritten {
  written: { manifestPath: string; count: number; syncs: boolean }[];
}

// Changes written into pages

export interface EditRefusal {
  nodeId: string;
  reason: string;
}

/** How the changes of one page fared. */
export interface EditReport {
  /** As the request named it. */
  file: string;
  applied: number;
  refused: EditRefusal[];
  changed: boolean;
  /** What the board shows by now. With the file's time where that is all of it: others may have written it, too. */
  left?: { modifiedAt?: number; outline: PageOutline };
}

/** A picture that was put beside a page. */
export interface SavedAsset {
  /** What the page calls it. */
  href: string;
  /** From the project folder. */
  file: string;
  bytes: number;
}

// The board in the cloud

export interface PublishResult {
  projectId: string;
  shareId?: string;
  boards: number;
  uploaded: number;
  reused: number;
  links: number;
  notes: number;
  marks: number;
  /** Boards that were sent without a picture. */
  skipped: { title: string; reason: string }[];
}

export interface CanvasBoard extends BoardPlace {
  id: string;
  title: string;
  file: string;
  kind: DesignKind;
  /** The SHA-256 of its picture. */
  shot?: string;
  /** Why it has none. */
  shotError?: string;
}

export interface DesignCanvasManifest {
  version: 1;
  publishedAt: string;
  pages: CanvasBoard[];
  annotations: CanvasAnnotations;
}

// Pictures of pages

/** `POST /v1/design-shot`; every path is from `root`. */
export interface ShotsTaken {
  root: string;
  shots: { file: string; out?: string; width: number; height: number; error?: string }[];
  refused: string[];
}

// Variants of an app to choose from

export interface DesignOption {
  id: string;
  name: string;
  /** A path of the running app. */
  route: string;
  note: string | null;
  /** The design file that the layout came from. */
  source: string | null;
}

export interface DesignOptionSet {
  /** Whether the app's team has offered a choice at all. */
  declared: boolean;
  options: DesignOption[];
  chosen: string | null;
  /** Sentences for the owner about what is wrong or left out. */
  notes: string[];
}

/** `GET /v1/apps/:appId/design-options` */
export interface DesignOptionsAnswer extends DesignOptionSet {
  appId: string;
  folder: string | null;
  /** Where the app runs on this computer. */
  previewUrl: string | null;
}

/** `POST /v1/apps/:appId/design-options/capture` */
export interface DesignOptionShots {
  appId: string;
  previewUrl: string;
  shots: ({ route: string } & ({ dataUri: string } | { error: string }))[];
}

// The brand

export interface ColorCandidate {
  /** `#RRGGBB` */
  hex: string;
  uses: number;
  /** Only where a layer's name states it. */
  role: BrandRole | null;
  name: string;
}

/** `POST /v1/projects/:id/design/import` */
export interface FigImportResult {
  file: string;
  /** The most used first. */
  colors: ColorCandidate[];
  fonts: string[];
  /** Why there is nothing to offer. */
  detail?: string;
}

/** `POST /v1/projects/:id/design/sync` */
export interface DesignSyncResult {
  projectId: string;
  folders: { folder: string; written: string[]; unchanged: string[]; refused: string[] }[];
  skipped?: 'no-settings' | 'no-brand' | 'no-folders';
  detail?: string;
}
