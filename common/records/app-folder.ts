import { flag, optional, optionalText, type Read, record, text } from './schema';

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

export type AppFolder = Read<typeof AppFolder>;
