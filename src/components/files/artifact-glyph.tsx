/*
 * Picks the icon for something a task left. The type decides first, for web addresses and terminal
 * sessions; whatever remains gets its icon from its own name and from whether it is a folder.
 */
import { Globe, SquareTerminal } from 'lucide-react';
import type { ReactNode } from 'react';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { getFileIcon } from './file-icons';
import { isFolderArtifact } from './local-artifacts';
import { ownNameOf } from './merge-artifacts.pure';

/** The sign of what a task left: not all of it is files. */
export function artifactGlyph(
  artifact: Pick<TaskArtifact, 'type' | 'name' | 'url'> & Partial<Pick<TaskArtifact, 'metadata'>>,
): ReactNode {
  const { type } = artifact;
  const look = 'size-4 shrink-0 text-muted-foreground';
  if (type === 'url') return <Globe aria-hidden="true" className={look} />;
  if (type === 'terminal_session') return <SquareTerminal aria-hidden="true" className={look} />;
  return getFileIcon(ownNameOf(artifact), isFolderArtifact(artifact), true);
}
