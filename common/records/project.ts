import { flag, id, type Read, record, text, textOr } from './schema';

/** What an organization works on: apps, and the team that builds them. */
export const Project = record({
  id: id(),
  name: textOr('Untitled project'),
  description: text(),
  image_url: text(),
  organization_id: textOr(''),
  user_id: textOr(''),
  project_type: textOr(''),
  is_enable_cloud: flag(),
  default_provider: text(),
  default_model: text(),
  created_at: textOr(''),
  updated_at: textOr(''),
});

export type Project = Read<typeof Project>;
