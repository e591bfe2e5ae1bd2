/** Small files that say whose folder this is. */
export const APP_MARKER = '.brimlet-app';
export const PROJECT_MARKER = '.brimlet-project';
/** Written by the `brimlet` tool when a folder is linked to a project by hand. */
const PROJECT_LINK = '.brimlet/project.json';

const MAX_FOLDERS = 64;

type Marker = Readonly<Record<string, unknown>>;

export interface FolderProject {
  projectId: string;
  /** The folder whose marker names the project. */
  root: string;
  marker: Marker;
}

/**
 * The project of a folder, by the markers in it and above it, up to the home folder: a marker above home would
 * claim the whole computer. A project's marker anywhere above counts before an app's own, which decides only for
 * an app that was moved out of its project's folder. The `brimlet` tool and the daemon both ask here: what they
 * read differently, the daemon would turn away.
 */
export function projectOfFolder(
  start: string,
  files: {
    home: string;
    parentOf(folder: string): string;
    /** Nothing for a marker that is missing or no JSON object. */
    readMarker(folder: string, name: string): Marker | undefined;
  },
): FolderProject | undefined {
  const { home, parentOf, readMarker } = files;
  const named = (root: string, marker: Marker | undefined): FolderProject | undefined =>
    typeof marker?.projectId === 'string' ? { projectId: marker.projectId, root, marker } : undefined;

  let app: { root: string; marker: Marker } | undefined;
  for (let folder = start, visited = 0; visited < MAX_FOLDERS; folder = parentOf(folder), visited++) {
    if (!app) {
      const marker = readMarker(folder, APP_MARKER);
      if (typeof marker?.appId === 'string') app = { root: folder, marker };
    }
    const project =
      named(folder, readMarker(folder, PROJECT_LINK)) ?? named(folder, readMarker(folder, PROJECT_MARKER));
    if (project) return project;
    if (folder === home || folder === parentOf(folder)) break;
  }
  return app && named(app.root, app.marker);
}
