/** The codes a daemon failure can carry. Routes answer them, pages and the `brimlet` tool read them. */
export type QuarnErrorCode =
  | 'unauthorized'
  | 'bad_request'
  | 'out_of_scope'
  | 'owner_only'
  | 'awaiting_approval'
  | 'not_connected'
  | 'upstream_error'
  | 'insufficient_credits'
  | 'image_quota_reached'
  | 'no_project'
  | 'no_active_run'
  | 'agent_busy'
  | 'in_flight'
  | 'too_soon'
  | 'daily_cap'
  | 'folder_unavailable'
  | 'missing_runtime'
  | 'tunnel_dependency'
  | 'not_implemented'
  | 'internal';

/** Every success of a daemon route. */
export interface DataEnvelope<T = unknown> {
  data: T;
}

export interface QuarnError {
  code: QuarnErrorCode;
  /** A whole sentence for the person or agent who reads it. */
  message: string;
  status?: number;
  details?: unknown;
}

/** Every failure of a daemon route. */
export interface ErrorEnvelope {
  ok: false;
  error: QuarnError & { status: number };
}

/** What a page asks of the daemon; it can never set a header. */
export interface ApiFetchRequest {
  /** With or without `/v1`; may carry its own query. */
  path: string;
  method?: string;
  body?: unknown;
  query?: Record<string, unknown>;
}

/** What a page gets back. `status` is 0 when the daemon could not be reached. */
export type ApiFetchResult<T = unknown> =
  | { ok: true; status: number; data: T; error?: undefined }
  | { ok: false; status: number; data?: undefined; error: QuarnError };

/** A gated action that nobody has allowed yet: repeat it once the owner has answered. */
export function isAwaitingApproval(result: { status?: number; error?: { code?: string } }): boolean {
  return result.status === 423 || result.error?.code === 'awaiting_approval';
}
