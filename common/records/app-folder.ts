import {
  either,
  flag,
  listIn,
  listOf,
  optional,
  optionalText,
  type Read,
  record,
  shaped,
  text,
} from './schema';

/** Where an app's code lies on this computer: the cloud's record, with what only this computer knows. */
export const AppFolder = record({
  id: optionalText(),
  project_id: optional(text()),
  /** Absent on a row for the project as a whole. */
  web_app_id: optional(text()),
  local_path: optional(text()),
  exists: flag(),
  /** It holds code, not only what getting it ready left there. */
  has_source: flag(),
});

/** The cloud answers a list of them or `{folders}`. */
export const AppFolders = either(
  listOf(AppFolder),
  shaped(record({ folders: listIn(AppFolder) }), ({ folders }) => folders),
);

/** What the cloud and this computer both know of it. */
export type AppFolderLink = Pick<AppFolder, 'web_app_id' | 'local_path'>;
export type AppFolder = Read<typeof AppFolder>;
