import type { Stamped } from './row';

/** An account at another company's app, connected for a project. */
export interface ConnectionRow extends Stamped {
  toolkit: string;
  name: string;
  status: 'INITIATED' | 'ACTIVE' | 'EXPIRED' | 'FAILED';
  account_display_name: string | null;
  reference_user_id: string | null;
  connected_at: string | null;
  scope: string | null;
  callback_url: string | null;
}

export interface ConnectionRows {
  connection: ConnectionRow;
}
