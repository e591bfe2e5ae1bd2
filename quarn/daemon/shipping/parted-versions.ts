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
