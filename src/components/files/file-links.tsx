'use client';

import type { ReactNode } from 'react';
import { fileNameOf, localArtifactPath } from '@/common/files/path-text.pure';
import { LinkedFiles } from '@/src/components/common/markdown-view';
import { type ArtifactOpeners, isFolderHere } from './artifact-open';
import { useArtifactChoice } from './use-artifact-choice';

/** Whoever follows a link to a file in one of these texts chooses where it opens. */
export function FileLinks({
  cwd,
  openers,
  children,
}: {
  /** Where its agents worked. */
  cwd?: string | null;
  openers?: ArtifactOpeners;
  children: ReactNode;
}) {
  const { choose, dialogs } = useArtifactChoice({ ...openers, cwd });
  const open = async (path: string) =>
    choose({
      id: path,
      kind: path.endsWith('/') || (await isFolderHere(localArtifactPath(path, cwd))) ? 'folder' : 'file',
      title: fileNameOf(path),
      local_path: path,
    });
  return (
    <>
      <LinkedFiles value={open}>{children}</LinkedFiles>
      {dialogs}
    </>
  );
}
