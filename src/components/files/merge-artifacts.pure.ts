import { fileNameOf, pathOfFileAddress } from '@/common/files/path-text.pure';
import type { TaskArtifact } from '@/common/records/ai-agent-task';

/** Something that a task left on this computer: a file or folder, a page it serves, a terminal it left open. */
export type LocalArtifact = TaskArtifact & { file_hosted_type: 'local' };

export interface MergedArtifact<A extends TaskArtifact = TaskArtifact> {
  artifact: A;
  /** Where its copy in the cloud is. */
  r2Url?: string;
}

export const isLocalArtifact = (artifact: TaskArtifact): artifact is LocalArtifact =>
  artifact.file_hosted_type === 'local';

/** A page or a published app: it is looked at where it is online, and no file lies behind it. */
export const isSiteArtifact = ({ kind }: Pick<TaskArtifact, 'kind'>) => kind === 'url' || kind === 'app';

/** The name that tells what kind of file it is: agents hand files over under titles. */
export function ownNameOf(artifact: Pick<TaskArtifact, 'name' | 'url'>): string {
  const path = isNowhere(artifact) ? null : pathOfFileAddress(artifact.url);
  return path ? fileNameOf(path) : artifact.name;
}

/** What a task left, each thing once, for lists: these call files by their own names, and their previews fall back on the copy. */
export const filesOfTask = (
  artifacts: readonly TaskArtifact[],
): (TaskArtifact & { title: string; copy?: string })[] =>
  deduplicateArtifacts(artifacts).map(({ artifact, r2Url }) => ({
    ...artifact,
    name: ownNameOf(artifact),
    title: artifact.name,
    copy: r2Url,
  }));

const placeOf = ({ name, url }: TaskArtifact) => `${name}\n${url}`;
/** Results that are no file, or lay in a temporary folder, are recorded without a path: their address repeats the name. */
export const isNowhere = ({ name, url }: Pick<TaskArtifact, 'name' | 'url'>) =>
  !url || url === `file:///${encodeURIComponent(name)}`;

/** A file that was written and then handed over under a title is one file: its last record stands for it. */
const lastOfEachFile = (artifacts: readonly TaskArtifact[]): TaskArtifact[] => [
  ...new Map(
    artifacts.map((one) => [isLocalArtifact(one) && !isNowhere(one) ? one.url : one.id, one]),
  ).values(),
];

/**
 * Each thing once: what is here first, with the address of its copy, then what only the cloud has. Files of one name in
 * two places are two things; which of them a copy was made of can't be told, so that it stands by itself.
 */
export function deduplicateArtifacts(records: readonly TaskArtifact[]): MergedArtifact[] {
  const artifacts = lastOfEachFile(records);
  const places = new Map<string, Set<string>>();
  for (const artifact of artifacts) {
    if (!isLocalArtifact(artifact) || isNowhere(artifact)) continue;
    places.set(artifact.name, (places.get(artifact.name) ?? new Set()).add(artifact.url));
  }
  const placesOf = (name: string) => places.get(name)?.size ?? 0;
  const lastOfEach = (list: readonly TaskArtifact[]) =>
    new Map(
      list.map((artifact) => [placesOf(artifact.name) > 1 ? placeOf(artifact) : artifact.name, artifact]),
    );
  const local = lastOfEach(
    artifacts.filter((one) => isLocalArtifact(one) && !(isNowhere(one) && placesOf(one.name) > 0)),
  );
  const cloud = lastOfEach(artifacts.filter((artifact) => !isLocalArtifact(artifact)));
  const here = [...local.values()].map((artifact) => {
    const copy = cloud.get(artifact.name);
    return copy ? { artifact, r2Url: copy.url } : { artifact };
  });
  const elsewhere = [...cloud].filter(([key]) => !local.has(key));
  // Agents of this computer note an app down as some other file.
  const asShown = (artifact: TaskArtifact) =>
    isSiteArtifact(artifact) ? { ...artifact, type: 'url' } : artifact;
  return [...here, ...elsewhere.map(([, artifact]) => ({ artifact: asShown(artifact) }))];
}
