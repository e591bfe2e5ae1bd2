import { flag, id, listIn, type Read, record, textOr } from './schema';

/** A folder in which a project's videos are made. */
export const VideoWorkspace = record({
  id: textOr(''),
  name: textOr(''),
  local_path: id(),
  onThisComputer: flag(),
});

export const VideoWorkspaces = record({ workspaces: listIn(VideoWorkspace) });

export type VideoWorkspace = Read<typeof VideoWorkspace>;

/** The folder of this computer in which a project's videos are made, or the one that is offered for it. */
export interface VideoFolder {
  kind: string;
  /** Null when the usual folder holds somebody's files. */
  path: string | null;
  /** Where the usual folder lies, from its owner's home on. */
  label?: string;
  state: 'free' | 'empty' | 'ours' | 'occupied';
  /** It is this project's. */
  chosen?: boolean;
  reason?: string;
}

/** What came of showing what lies in it. */
export interface VideoPreviewStart {
  url: string | null;
  error?: string;
  /** What the server itself said. */
  detail?: string;
  /** It ran already. */
  reused?: boolean;
}
