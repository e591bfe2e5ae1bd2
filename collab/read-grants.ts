import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import writeFileAtomic from 'write-file-atomic';
import { app } from '@/main/desktop';

const MAX_READ_GRANTS = 1_000;

/**
 * Single files that pages may read back, and only read: what the user attached, what an agent made.
 * The first is the one granted longest ago.
 */
const readGrantedFiles = new Set<string>();
let readGrantsLoaded = false;

/** Never fails: a grant that can't be saved holds until the app ends. */
export function grantFileForRead(filePath: string): void {
  loadReadGrants();
  const path = resolve(filePath);
  readGrantedFiles.delete(path);
  readGrantedFiles.add(path);
  for (const oldest of readGrantedFiles) {
    if (readGrantedFiles.size <= MAX_READ_GRANTS) break;
    readGrantedFiles.delete(oldest);
  }
  saveReadGrants();
}

export function isGrantedForRead(filePath: string): boolean {
  loadReadGrants();
  return readGrantedFiles.has(resolve(filePath));
}

function loadReadGrants(): void {
  const file = readGrantsLoaded ? undefined : readGrantsFile();
  if (!file) return;
  readGrantsLoaded = true;
  try {
    const saved: unknown = JSON.parse(readFileSync(file, 'utf8'));
    const recent = [...readGrantedFiles];
    readGrantedFiles.clear();
    for (const path of [...(Array.isArray(saved) ? saved : []), ...recent]) {
      if (typeof path === 'string') readGrantedFiles.add(path);
    }
  } catch {
    // None saved yet, or nothing that can be understood: the next grant writes the file anew.
  }
}

function saveReadGrants(): void {
  const file = readGrantsFile();
  if (!file) return;
  try {
    mkdirSync(dirname(file), { recursive: true });
    writeFileAtomic.sync(file, JSON.stringify([...readGrantedFiles]));
  } catch (error) {
    console.warn('[Collab] Could not persist read grants:', error);
  }
}

/** Nothing while the runtime can't name its data folder yet. */
function readGrantsFile(): string | undefined {
  try {
    return join(app.getPath('userData'), 'read-granted-files.json');
  } catch {
    return undefined;
  }
}
