import { fileAddressOf, fileNameOf, pathOfFileAddress } from '@/common/files/path-text.pure';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { isLocalArtifact, isNowhere } from './merge-artifacts.pure';

/** What an AI task made, with its files as they lie on this computer now: agents rename and remove them later. */
export async function madeFilesNow(artifacts: readonly TaskArtifact[]): Promise<TaskArtifact[]> {
  const pathOf = (one: TaskArtifact) =>
    isLocalArtifact(one) && !isNowhere(one) ? pathOfFileAddress(one.url) : null;
  const paths = artifacts.flatMap((one) => pathOf(one) ?? []);
  const { data } =
    paths.length > 0 ? await askDaemon({ path: '/made-files', method: 'POST', body: { paths } }) : {};
  const places = new Map(paths.map((path, at) => [path, data ? data.places[at] : path]));
  return artifacts.flatMap((one) => {
    const path = pathOf(one);
    const now = path && places.get(path);
    if (!path || now === path) return [one];
    if (!now) return [];
    const name = one.name === fileNameOf(path) ? fileNameOf(now) : one.name;
    return [{ ...one, name, url: fileAddressOf(now) }];
  });
}
