import type { TaskArtifact } from '@/src/actions/task-records';

/** Something that a task left on this computer: a file or folder, a page it serves, a terminal it left open. */
export type LocalArtifact = TaskArtifact & { file_hosted_type: 'local' };

export interface MergedArtifact<A extends TaskArtifact = TaskArtifact> {
  artifact: A;
  /** Where its copy in the cloud is. */
  r2Url?: string;
}

export const isLocalArtifact = (artifact: TaskArtifact): artifact is LocalArtifact =>
  artifact.file_hosted_type === 'local';

/** Each thing once, by its name: what is here first, with the address of its copy, then what only the cloud has. */
export function deduplicateArtifacts(artifacts: readonly TaskArtifact[]): MergedArtifact[] {
  const byName = (list: readonly TaskArtifact[]) =>
    new Map(list.map((artifact) => [artifact.name, artifact]));
  const local = byName(artifacts.filter(isLocalArtifact));
  const cloud = byName(artifacts.filter((artifact) => !isLocalArtifact(artifact)));
  const here = [...local.values()].map((artifact) => {
    const copy = cloud.get(artifact.name);
    return copy ? { artifact, r2Url: copy.url } : { artifact };
  });
  return [
    ...here,
    ...[...cloud.values()].filter(({ name }) => !local.has(name)).map((artifact) => ({ artifact })),
  ];
}
