import { id, type Read, record, text, textOr } from './schema';

/** Who is signed in, and where they worked last. */
export const BrimletUser = record({
  id: id(),
  email: textOr(''),
  full_name: text(),
  image_url: text(),
  active_organization_id: text(),
  active_project_id: text(),
  created_at: textOr(''),
});

/** Whom projects belong to, and who pays for them. */
export const Organization = record({
  id: id(),
  name: textOr(''),
  description: text(),
  logo_url: text(),
  created_at: textOr(''),
  updated_at: textOr(''),
});

export type BrimletUser = Read<typeof BrimletUser>;
export type Organization = Read<typeof Organization>;
