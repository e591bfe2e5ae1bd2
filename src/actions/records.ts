/** Records of the account as the cloud sends them. */
export interface BrimletUser {
  id: string;
  email: string;
  full_name: string | null;
  image_url: string | null;
  active_organization_id: string | null;
  active_project_id: string | null;
  created_at: string;
}

/**
 * Both times arrive as strings, since JSON has no dates; parse them before any arithmetic.
 */
export interface Organization {
  id: string;
  name: string;
  description: string | null;
  logo_url: string | null;
  created_at: string;
  updated_at: string;
}

/**
 * Keeps the rows in data beside the numbers of their page, so callers unwrap data before they go
 * through it.
 */
export interface Page<T> {
  data: T[];
  total: number;
  page: number;
  limit: number;
}
