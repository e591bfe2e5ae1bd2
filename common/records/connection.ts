import { either, id, listIn, listOf, optional, type Read, record, shaped, text } from './schema';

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

/** The list came in two shapes over time. */
export const ConnectionList = either(
  listOf(Connection),
  shaped(record({ items: listIn(Connection) }), ({ items }) => items),
);

/** An app that can be connected. */
export const Toolkit = record({ slug: id(), name: optional(text()), logo_url: optional(text()) });

export type Connection = Read<typeof Connection>;
export type Toolkit = Read<typeof Toolkit>;
