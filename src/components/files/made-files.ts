/*
 * Asks the daemon in one request where the local files of a task lie now, then rewrites, keeps or
 * drops each artifact accordingly. Entries without a local path, such as web pages, are neither
 * asked about nor changed.
 */
import { fileAddressOf, fileNameOf, pathOfFileAddress } from '@/common/files/path-text.pure';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { isLocalArtifact, isNowhere } from './merge-artifacts.pure';

/** What an AI task made, with its files as they lie on this computer now: agents rename and remove them later. */
export async function madeFilesNow(artifacts: readonly TaskArtifact[]): Promise<TaskArtifact[]> {
  const pathOf = (one: TaskArtifact) =>
    isLocalArtifact(one) && !isNowhere(one) ? pathOfFileAddress(one.url) : null;
  const files = artifacts.flatMap((one) => {
    const path = pathOf(one);
    return path ? [{ id: one.id, path, madeAt: one.created_at }] : [];
  });
  const body = { files: files.map(({ path, madeAt }) => ({ path, madeAt })) };
  // With nothing to ask, no request is made. A failed one carries no data, just like the empty
  // object.
  const { data } = files.length > 0 ? await askDaemon({ path: '/made-files', method: 'POST', body }) : {};
  // Answers are matched by position, so `files` must keep the order in which it was sent. Without
  // data each file maps to its old path, which leaves all artifacts as they were.
  const places = new Map(files.map(({ id, path }, at) => [id, data ? data.places[at] : path]));
  return artifacts.flatMap((one) => {
    const path = pathOf(one);
    const now = path && places.get(one.id);
    if (!path || now === path) return [one];
    // The daemon answered and has no place for this file, so it is left out.
    if (!now) return [];
    // A name equal to the old file name follows the file; a title that was given separately stays.
    const name = one.name === fileNameOf(path) ? fileNameOf(now) : one.name;
    return [{ ...one, name, url: fileAddressOf(now) }];
  });
}
