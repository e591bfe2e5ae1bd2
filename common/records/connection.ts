import { id, optional, type Read, record, text } from './schema';

/** An account of the project at another company. */
export const Connection = record({
  id: id(),
  toolkit: optional(text()),
  slug: optional(text()),
  name: optional(text()),
  status: optional(text()),
  account_display_name: optional(text()),
  reference_user_id: optional(text()),
  connected_at: optional(text()),
  scope: optional(text()),
});

export type Connection = Read<typeof Connection>;
