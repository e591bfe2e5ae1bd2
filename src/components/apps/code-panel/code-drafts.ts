import { create } from 'zustand';
import { joinPath } from '@/common/files/path-text.pure';
import { waitForPerson } from '@/src/quarn-client/remembered-person';
import { unsavedHolder } from '@/src/quarn-client/unsaved';

/** A text as it is being written, and what the file held when somebody began to write. */
export interface CodeDraft {
  text: string;
  read: string;
}

/** What isn't saved yet, by the path of its file. It waits here while other files or pages are shown. */
export const useCodeDrafts = create<Readonly<Record<string, CodeDraft>>>()(() => ({}));

const ofOthers = waitForPerson(useCodeDrafts.getState, (theirs = {}) => useCodeDrafts.setState(theirs, true));
const tellUnsaved = unsavedHolder('files');
useCodeDrafts.subscribe((drafts) =>
  tellUnsaved([drafts, ...ofOthers()].some((all) => Object.keys(all).length > 0)),
);

/** The files of a folder that aren't saved yet, by their places in it. */
export function useUnsavedIn(folder: string): string[] {
  const start = joinPath(folder, '');
  const paths = Object.keys(useCodeDrafts());
  return paths.flatMap((path) => (path.startsWith(start) ? path.slice(start.length) : []));
}

/** A text that is what the file holds needs no draft. */
export function keepCodeDraft(path: string, text: string, read: string): void {
  const { [path]: _, ...others } = useCodeDrafts.getState();
  useCodeDrafts.setState(text === read ? others : { ...others, [path]: { text, read } }, true);
}

/** A file or folder got another place, and what is being written in it goes along. */
export function moveDrafts(from: string, to: string): void {
  const moved = Object.entries(useCodeDrafts.getState()).map(
    ([path, draft]) =>
      [`${path}/`.startsWith(`${from}/`) ? to + path.slice(from.length) : path, draft] as const,
  );
  useCodeDrafts.setState(Object.fromEntries(moved), true);
}
