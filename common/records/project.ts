import { count, flag, id, listOf, type Read, record, text, textOr } from './schema';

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

/** Some of an organization's projects, and how many there are. */
export const ProjectPage = record({ data: listOf(Project), total: count(), page: count(), limit: count() });

export type Project = Read<typeof Project>;
export type ProjectPage = Read<typeof ProjectPage>;
