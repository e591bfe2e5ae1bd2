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
