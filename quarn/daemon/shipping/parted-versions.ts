import { resolve } from 'node:path';
import { changeUserFile } from '@/quarn/cli/user-file';
import { LAST_MET } from './git-adopt';
import { commitAt, git, isPartOf } from './repository';

/** What becomes of an app that was changed here and elsewhere, until somebody brings its versions together. */

/** The version of which the owner was last told that it differs. */
const TOLD = 'refs/brimlet/told';

/** Whether the owner is to hear of it: once, until the versions were brought together and part again. */
export async function isNewsThatTheyPart(folder: string): Promise<boolean> {
  const told = await commitAt(folder, TOLD);
  const met = await commitAt(folder, LAST_MET);
  if (told && !(await isPartOf(folder, told))) return false;
  if (met) await git(folder, ['update-ref', TOLD, met]);
  return true;
}

/** What Brimlet notes down after every turn, on each computer for itself. */
const OWN_NOTES = '.brimlet/memory/project.json';
const KEEPS_OURS = 'brimlet-notes';

/** Whoever merges them keeps the notes of this computer: nobody could settle them line by line, and they aren't worth it. */
export async function mergeOwnNotes(folder: string): Promise<void> {
  const { ok, stdout } = await git(folder, ['rev-parse', '--git-path', 'info/attributes']);
  if (!ok) return;
  const line = `/${OWN_NOTES} merge=${KEEPS_OURS}`;
  const withLine = (text: string) =>
    text.split('\n').includes(line) ? text : `${text && `${text.trimEnd()}\n`}${line}\n`;
  await git(folder, ['config', `merge.${KEEPS_OURS}.driver`, 'true']);
  changeUserFile(resolve(folder, stdout.trim()), withLine);
}
