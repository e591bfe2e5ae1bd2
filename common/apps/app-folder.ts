/** Where an app's code lies on this computer: the cloud's record, with what only this computer knows. */
export interface AppFolder {
  id?: string;
  project_id?: string | null;
  /** Absent on a row for the project as a whole. */
  web_app_id?: string | null;
  local_path?: string | null;
  exists: boolean;
  /** It holds code, not only what getting it ready left there. */
  has_source: boolean;
}
