import { isAbsolute, join } from 'node:path';
import { resolveInsideSync } from '@/system/safe-path';

/** What a workspace can be for. Each project has at most one of a kind on each computer. */
export const WORKSPACE_KINDS = ['video-editings'] as const;
export type WorkspaceKind = (typeof WORKSPACE_KINDS)[number];

export const isWorkspaceKind = (value: unknown): value is WorkspaceKind =>
  WORKSPACE_KINDS.some((kind) => kind === value);

/** Proves that a folder is one of ours, where a name would only suggest it. */
export const WORKSPACE_MARKER = '.brimlet-creative';

export const markerText = (kind: WorkspaceKind) =>
  `Brimlet Creative workspace (${kind}).\nSafe to delete — Brimlet will treat this folder as unfamiliar again.\n`;

/** Alike on every system, since people read this path aloud and type it into chats. */
export const defaultWorkspacePath = (kind: WorkspaceKind, { home }: { home: string }) =>
  join(home, 'brimlet', 'desktop', 'creative', kind);

/** Where a path that a model wrote leads within a workspace; null when it leads out of it. */
export const resolveInWorkspace = (workspace: string, relative: string): string | null =>
  relative && !isAbsolute(relative) ? (resolveInsideSync(workspace, relative) ?? null) : null;

const LABELS: Record<WorkspaceKind, string> = { 'video-editings': 'video workspace' };

/** Never made of the path: a workspace that moves stays the one that a chat has mentioned. */
export const workspaceLabel = (kind: WorkspaceKind, index = 1) => `${LABELS[kind]} ${index}`;
