import {
  either,
  flag,
  listOf,
  optional,
  optionalText,
  type Read,
  record,
  shaped,
  text,
  withMore,
} from './schema';

/** Where an app's code lies on a computer, as the cloud remembers it. */
export const FolderLink = record({
  id: optionalText(),
  project_id: optional(text()),
  /** Absent on a row for the project as a whole. */
  web_app_id: optional(text()),
  local_path: optional(text()),
});

/** The list came in two shapes over time. */
export const FolderLinks = either(
  listOf(FolderLink),
  shaped(record({ folders: listOf(FolderLink) }), ({ folders }) => folders),
);

/** The same, with what only this computer knows. */
export const AppFolder = withMore(FolderLink, {
  exists: flag(),
  /** It holds code, not only what getting it ready left there. */
  has_source: flag(),
});

export type FolderLink = Read<typeof FolderLink>;
export type AppFolder = Read<typeof AppFolder>;
