import type { AttachmentDescription } from './shell';

/** What a service answers when its failure is something to read, not to handle. */
export type FileOutcome = { success: true } | { success: false; error: string };

/** Why a file isn't read as a text. The pages offer its own program then. */
export const BINARY_FILE = 'Cannot read binary file';

export interface FileTreeEntry {
  relativePath: string;
  name: string;
  isDirectory: boolean;
  /** Null for a folder, and for an entry that can't be examined. */
  size: number | null;
}

export interface FolderChange {
  /** From the watched folder; empty for that one itself. */
  path: string;
  /** The names of what came into it, left it or was changed. */
  names: string[];
  /** What is there of these now. Null where so much has changed that the folder and all below it are better read again. */
  entries: FileTreeEntry[] | null;
}

export interface SearchOptions {
  regex?: boolean;
  caseSensitive?: boolean;
  /** File-name suffixes, separated by commas. */
  include?: string;
}

export interface SearchHit {
  relativePath: string;
  line: number;
  column: number;
  text: string;
}

export interface FolderSearchResult {
  results: SearchHit[];
  truncated: boolean;
  scanned: number;
  error?: string;
}

export interface ResolvedApp {
  macosAppName: string;
  displayLabel: string;
  iconKey: string;
  iconDataUrl?: string;
}

export interface DefaultApplication {
  name: string;
  iconDataUrl: string;
}

export interface OpenInAppParams {
  /** A path, an address or an application's name, by action. */
  location: string;
  action_type: string;
  app_type?: string;
  working_directory?: string;
  command?: string;
}

export interface CollabRequests {
  'collab:approveDirectory': (folder: string, mayAsk?: boolean) => FileOutcome;
  'collab:listDirectory': (folder: string) => FileTreeEntry[];
  'collab:listDirectoryShallow': (folder: string) => FileTreeEntry[];
  'collab:readFile': (path: string) => string;
  /** With `most`, only so many bytes from its beginning. */
  'collab:readFileAsDataUrl': (path: string, most?: number) => string;
  'collab:writeFile': (path: string, text: string) => FileOutcome;
  'collab:createFile': (path: string, text?: string) => FileOutcome;
  'collab:writeFileBase64': (path: string, base64: string) => FileOutcome;
  'collab:createDirectory': (path: string) => FileOutcome;
  'collab:deleteEntry': (path: string) => FileOutcome;
  'collab:renameEntry': (from: string, to: string) => FileOutcome;
  'collab:searchInDirectory': (folder: string, query: string, options?: SearchOptions) => FolderSearchResult;
  'collab:watchDirectory': (folder: string) => FileOutcome;
  'collab:unwatchDirectory': () => FileOutcome;
  'collab:openInNativeApp': (path: string) => FileOutcome;
  'collab:openInFinder': (path: string) => FileOutcome;
  'collab:openUrlInBrowser': (url: string) => FileOutcome;
  'files:get-default-application': (path: string) => DefaultApplication | null;
  'localArtifact:getResolvedApps': () => Record<string, ResolvedApp>;
  'localArtifact:checkProcess': (pid: number) => { alive: boolean };
  'localArtifact:openInApp': (params: OpenInAppParams) => FileOutcome;
}

export interface AttachmentRequests {
  /** Only the window itself tells this, never a page: somebody dropped or picked this file there. */
  'files:handed-over': (path: string) => void;
  'files:attach-paths': (paths: string[]) => AttachmentDescription[];
  'files:attach-bytes': (items: { name?: string; bytes: Uint8Array }[]) => AttachmentDescription[];
}

export interface TerminalRequests {
  'terminal:create': (cwd: string, options?: { injectBrimletPath?: boolean }) => { id: string };
  'terminal:write': (id: string, data: string) => void;
  'terminal:resize': (id: string, cols: number, rows: number) => void;
  'terminal:destroy': (id: string) => void;
  'terminal:bindConversation': (id: string, conversationId: string) => { ok: true };
}

export interface FilesPushes {
  'collab:fileChanged': {
    /** The one that is watched. */
    folder: string;
    eventType: string;
    fileName: string;
    folders: FolderChange[];
  };
  /** The system doesn't tell of changes in this folder any more. */
  'collab:watchEnded': { folder: string };
  'terminal:data': { id: string; data: string };
  'terminal:exit': { id: string; exitCode: number };
}
