import { brimletFile } from './home-paths';
import { readJsonFile, updateJsonFile } from './json-file';

const foldersIn = (stored: unknown): unknown[] => (Array.isArray(stored) ? stored : []);

/** Folders in which something was begun and not ended. They are known after a start, too: it may have ended with the app. */
export function unfinishedFolders(name: string) {
  const file = () => brimletFile(`${name}.json`);
  return {
    has: async (folder: string) => foldersIn(await readJsonFile(file())).includes(folder),
    /** Costs no more than another try when it can't be written. */
    note: async (folder: string, isUnfinished: boolean): Promise<void> => {
      await updateJsonFile(file(), (stored) => [
        ...foldersIn(stored).filter((other) => other !== folder),
        ...(isUnfinished ? [folder] : []),
      ]).catch(() => {});
    },
  };
}
