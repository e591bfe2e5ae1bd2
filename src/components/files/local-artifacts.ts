/*
 * Describes the artifacts of a task for display and opens them through the desktop bridge. Labels,
 * places and states are all derived from the record's type, name, url and loosely typed metadata,
 * with fallbacks where the metadata says nothing usable. The opening functions find the place with
 * placeOf, then call the bridge, and report trouble as an OpenResult instead of throwing.
 * openLocalArtifact first tries the application named in the record and turns to a general way of
 * opening only when that call throws.
 */
import { textOf } from '@/common/daemon/json.pure';
import { isAbsolutePath, pathOfFileAddress } from '@/common/files/path-text.pure';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { messageOf } from '@/common/text/error-message.pure';
import { getResolvedApp } from '@/src/components/common/resolved-apps';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** What tasks left on this computer, in words, and the ways to get to it. */
export { loadResolvedApps } from '@/src/components/common/resolved-apps';
export { deduplicateArtifacts, isLocalArtifact, type LocalArtifact } from './merge-artifacts.pure';

type Artifact = Pick<TaskArtifact, 'name' | 'type' | 'url' | 'metadata'>;
export type OpenResult = { success: true } | { success: false; error: string };

const LOCAL_ARTIFACT_TYPE_LABELS: Readonly<Record<string, string>> = {
  pdf: 'PDF',
  sheet: 'Table',
  pptx: 'Presentation',
  code: 'Code',
  image: 'Image',
  video: 'Video',
  audio: 'Audio',
  document: 'Document',
  url: 'URL',
  directory: 'Directory',
  terminal_session: 'Terminal Session',
  archive: 'Archive',
  other: 'File',
};

/** For applications that weren't found here, or not yet. */
const APP_NAMES: Readonly<Record<string, string>> = {
  preview: 'Preview',
  numbers: 'Numbers',
  pages: 'Pages',
  keynote: 'Keynote',
  'vs-code': 'VS Code',
  cursor: 'Cursor',
  iterm2: 'iTerm2',
  terminal: 'Terminal',
  finder: 'Finder',
  safari: 'Safari',
  chrome: 'Chrome',
  xcode: 'Xcode',
  figma: 'Figma',
  file_manager: 'File Manager',
  browser: 'Browser',
  code_editor: 'Editor',
  image_viewer: 'Image Viewer',
  pdf_viewer: 'PDF Viewer',
  spreadsheet: 'Spreadsheet',
  presentation: 'Presentation',
  document_editor: 'Document Editor',
};

/**
 * Keys come from records, so a plain lookup of "constructor" would return something inherited from
 * Object.prototype instead of undefined.
 */
const own = (table: Readonly<Record<string, string>>, key: string) =>
  Object.hasOwn(table, key) ? table[key] : undefined;

/** Where it is. Some records only say there that it is "local", and keep the place in their address. */
function placeOf(artifact: Artifact): string {
  // Takes the location only if it looks like a place: an absolute path, something starting with
  // "~", or an address with a scheme such as "file:". The bare word "local" is none of these, so
  // the url is used.
  const told = textOf(artifact.metadata?.location);
  const isPlace = told !== undefined && (isAbsolutePath(told) || /^(?:~|[a-z][a-z0-9+.-]+:)/i.test(told));
  const place = isPlace ? told : artifact.url;
  // A file address is turned into its path; where that gives nothing, as it may for a web address,
  // the place stays as it was.
  return pathOfFileAddress(place) ?? place;
}

function getAppTypeLabel(key: string | null | undefined): string | null {
  // The name found on this computer goes before the fixed table. A key that neither knows gives
  // null, and the button then just says "Open".
  const name = key && (getResolvedApp(key)?.displayLabel ?? own(APP_NAMES, key));
  return name ? `Open in ${name}` : null;
}

export const getActionButtonLabel = (artifact: Artifact) =>
  getAppTypeLabel(textOf(artifact.metadata?.app_type)) ?? 'Open';

/**
 * Only for type 'url' with a port: port 3000 gives "localhost:3000". This goes before the recorded
 * place in what is shown and copied, but not in what is opened.
 */
const portOf = ({ type, metadata }: Artifact) =>
  type === 'url' && metadata?.port ? `localhost:${metadata.port}` : undefined;

export const getLocationPath = (artifact: Artifact) => portOf(artifact) ?? placeOf(artifact);

/** "Document · MD", or only one of the two where they say the same. */
export function getSubtitle(artifact: Artifact): string {
  const port = portOf(artifact);
  if (port) return port;
  if (isFolderArtifact(artifact)) return own(LOCAL_ARTIFACT_TYPE_LABELS, 'directory')!;
  const label = own(LOCAL_ARTIFACT_TYPE_LABELS, artifact.type) ?? 'File';
  // The recorded extension goes before the one in the name. "notes.md" of type document gives
  // "Document · MD"; "offer.pdf" of type pdf gives just "PDF", since label and extension agree. A
  // name ending in a dot yields an empty extension, which is left out.
  const ending = textOf(artifact.metadata?.file_extension) ?? /\.([^.]*)$/.exec(artifact.name)?.[1];
  const extension = ending?.toUpperCase();
  return extension && extension !== label ? `${label} · ${extension}` : label;
}

export function getStatusInfo({ type, metadata }: Artifact): {
  show: boolean;
  label: string;
  running: boolean;
} {
  // Only the boolean true counts as running; the text "true" or a missing value shows nothing.
  if (metadata?.is_running !== true) return { show: false, label: '', running: false };
  // The process id is told for terminal sessions alone. Without one, or for other types, the label
  // is plain "Running".
  const id = type === 'terminal_session' && metadata.process_id;
  return { show: true, label: id ? `Running (PID ${id})` : 'Running', running: true };
}

/**
 * A kind in the metadata overrules the type, so a record of type 'directory' with another kind
 * isn't a folder. Without a kind, 'directory' is read as 'folder'.
 */
export const isFolderArtifact = (artifact: Pick<Artifact, 'type'> & Partial<Pick<Artifact, 'metadata'>>) =>
  (textOf(artifact.metadata?.kind) ?? (artifact.type === 'directory' ? 'folder' : artifact.type)) ===
  'folder';

const failed = (error: string): OpenResult => ({ success: false, error });
const OUTSIDE = 'Open Brimlet Desktop to open what is on this computer.';
const NOWHERE = 'No file location found';

/** Opens it in the application that its record names. */
export async function openLocalArtifact(artifact: Artifact): Promise<OpenResult> {
  const desktop = desktopApi();
  if (!desktop) return failed(OUTSIDE);
  const location = placeOf(artifact);
  if (!location) return failed(NOWHERE);
  // The recorded action wins. It also steers the fallback below, so a folder recorded with
  // 'open_file' is opened there as a file.
  const action_type =
    textOf(artifact.metadata?.action_type) ?? (isFolderArtifact(artifact) ? 'open_directory' : 'open_file');
  const [app_type, working_directory, command] = ['app_type', 'working_directory', 'command'].map((key) =>
    textOf(artifact.metadata?.[key]),
  );
  try {
    // The await is needed: without it a rejected call would leave the function past this catch,
    // and the fallback would never run. A returned failure is passed on as it is and doesn't lead
    // to the fallback.
    return await desktop.localArtifactOpenInApp({
      location,
      action_type,
      app_type,
      working_directory,
      command,
    });
  } catch (error) {
    console.error('[LocalArtifact] IPC call failed:', error);
  }
  try {
    // The general ways take only the location; the application, working directory and command are
    // lost here. A browser action with a location that doesn't start with "http" goes to the
    // native application instead.
    if (action_type === 'open_browser' && location.startsWith('http')) {
      return await desktop.collabOpenUrlInBrowser(location);
    }
    return await (action_type === 'open_directory'
      ? desktop.collabOpenInFinder(location)
      : desktop.collabOpenInNativeApp(location));
  } catch (error) {
    console.error('[LocalArtifact] Fallback failed:', error);
    return failed(messageOf(error) || 'Failed to open');
  }
}

/** Shows it where it lies. */
export async function openArtifactInFolder(artifact: Artifact): Promise<OpenResult> {
  const location = placeOf(artifact);
  if (!location) return failed(NOWHERE);
  const desktop = desktopApi();
  if (!desktop) return failed(OUTSIDE);
  try {
    return await desktop.collabOpenInFinder(location);
  } catch (error) {
    return failed(messageOf(error) || 'Failed to open folder');
  }
}

export async function copyLocationToClipboard(artifact: Artifact): Promise<void> {
  // Copies the same text that is shown, so for a running page this is "localhost:3000" rather than
  // a path. An empty location leaves the clipboard alone, and a refused write rejects to the
  // caller.
  const location = getLocationPath(artifact);
  if (location) await navigator.clipboard.writeText(location);
}
