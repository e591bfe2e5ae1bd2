/** What stands where a managed folder is to be. */
export type FolderTargetState =
  | { state: 'free' | 'empty' | 'ours'; path: string }
  /** `adoptable`: the owner may use the folder all the same, after reading why not. */
  | { state: 'occupied'; path: string; reason: string; adoptable: boolean };

/**
 * The disk as the check below sees it, handed in so that the decision itself touches no files.
 */
export interface FolderProbe {
  exists(path: string): boolean;
  isDirectory(path: string): boolean;
  readdir(path: string): string[];
}

export const HOLDS_FILES =
  "That folder already has files in it and wasn't created by Brimlet. Choose a different folder so nothing of yours is touched.";

/**
 * Goes from the cheapest answer to the listing, and the first match holds. A folder with the
 * marker and ten other files is `ours`; without the marker the same folder is `occupied`, but
 * adoptable.
 */
export function defaultTargetState(target: string, probe: FolderProbe, marker: string): FolderTargetState {
  // Not adoptable unless said so: a file at the path or an unreadable folder can't be taken over
  // by consent.
  const occupied = (reason: string, adoptable = false): FolderTargetState => ({
    state: 'occupied',
    path: target,
    reason,
    adoptable,
  });
  if (!probe.exists(target)) return { state: 'free', path: target };
  if (!probe.isDirectory(target)) return occupied('A file already exists at that path.');
  let entries: string[];
  try {
    entries = probe.readdir(target);
  } catch {
    return occupied("That folder can't be read.");
  }
  // Must come before the last line, which would take a managed folder for somebody else's.
  if (entries.includes(marker)) return { state: 'ours', path: target };
  if (entries.length === 0) return { state: 'empty', path: target };
  return occupied(HOLDS_FILES, true);
}

/**
 * False for an adoptable folder as well: that one needs the owner's yes first.
 */
export const canUseWithoutAsking = (target: FolderTargetState) => target.state !== 'occupied';
