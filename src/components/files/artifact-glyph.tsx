import { Globe, SquareTerminal } from 'lucide-react';
import type { ReactNode } from 'react';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import { getFileIcon } from './file-icons';
import { isFolderArtifact } from './local-artifacts';

/** The sign of what a task left: not all of it is files. */
export function artifactGlyph(
  artifact: Pick<TaskArtifact, 'type' | 'name'> & Partial<Pick<TaskArtifact, 'metadata'>>,
): ReactNode {
  const { type, name } = artifact;
  const look = 'size-4 shrink-0 text-muted-foreground';
  if (type === 'url') return <Globe aria-hidden="true" className={look} />;
  if (type === 'terminal_session') return <SquareTerminal aria-hidden="true" className={look} />;
  return getFileIcon(name, isFolderArtifact(artifact), true);
}
