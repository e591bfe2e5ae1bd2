import { isRecord, textOf } from '@/common/daemon/json.pure';
import {
  anything,
  dictionary,
  either,
  flag,
  flagOrNull,
  id,
  listIn,
  listOf,
  maybe,
  optional,
  optionalText,
  type Read,
  record,
  shaped,
  text,
  textOr,
  texts,
  withDefault,
} from './schema';

/** An account of the project at another company. */
export const Connection = record(
  {
    id: id(),
    toolkit: optional(text()),
    slug: optional(text()),
    name: optional(text()),
    status: optional(text()),
    account_display_name: optional(text()),
    reference_user_id: optional(text()),
    connected_at: optional(text()),
    scope: optional(text()),
  },
  { toolkit: 'toolkit_slug', slug: 'app_name', status: 'state' },
);

/** The list came in several shapes over time. */
export const ConnectionList = either(
  listOf(Connection),
  shaped(record({ items: listIn(Connection) }, { items: 'connections' }), ({ items }) => items),
);

/** An app that can be connected. */
export const Toolkit = record({ slug: id(), name: optional(text()), logo_url: optional(text()) });

/** The slug of an app that is told as a record. */
const toolkitSlug = () =>
  withDefault(
    shaped(anything(), (toolkit) => textOf(isRecord(toolkit) ? toolkit.slug : toolkit) ?? ''),
    '',
  );

/** The same account as the service has it that keeps the keys. */
export const ConnectedAccount = record(
  {
    id: id(),
    /** "ACTIVE" once it can be used. */
    status: textOr(''),
    toolkit: toolkitSlug(),
    isDisabled: flag(),
    createdAt: text(),
    updatedAt: text(),
  },
  // So older accounts name their app.
  { toolkit: 'appUniqueId' },
);
export const ConnectedAccounts = record({ items: listOf(ConnectedAccount) });

/** How an app lets people in. */
export const AuthConfig = record({ id: id(), authScheme: textOr(''), toolkit: toolkitSlug() });

/** What an app wants to be given before it lets anyone in. */
export const CredentialField = shaped(
  record({
    name: id(),
    displayName: text(),
    description: optionalText(),
    /** "password" hides what is typed. */
    type: optionalText(),
    required: flag(),
  }),
  (field) => ({ ...field, displayName: field.displayName ?? field.name }),
);

/** A connection that has begun. */
export const StartedConnection = record(
  {
    id: id(),
    /** Where the user agrees; absent when nothing is left to agree to. */
    redirectUrl: optionalText(),
  },
  { id: 'connection_id', redirectUrl: 'oauth_url' },
);

const Parameter = record({
  type: optionalText(),
  description: optionalText(),
  enum: optional(maybe(listOf(anything()))),
  default: anything(),
  nullable: optional(flagOrNull()),
});

const parameters = () =>
  withDefault(record({ properties: dictionary(Parameter), required: texts() }), {
    properties: {},
    required: [],
  });

/** Something that can be done in a connected app. */
export const ComposioTool = record(
  {
    /** The app's name comes first: "GMAIL_SEND_EMAIL". */
    slug: id(),
    /** Told where actions of several apps are found together. */
    toolkit: optionalText(),
    description: optionalText(),
    parameters: parameters(),
  },
  { slug: 'name', parameters: 'input_parameters' },
);

/** What is found in all apps at once. */
export const FoundActions = record({ tools: listOf(ComposioTool) });

/** Of which app an action is, and in which versions. */
export const ActionVersions = record({ toolkit: toolkitSlug(), availableVersions: texts() });

/** Something that happens in a connected app and can start a workflow. */
export const ToolkitEvent = record({
  slug: text(),
  enum: text(),
  name: textOr(''),
  display_name: text(),
  config: parameters(),
});

export type Connection = Read<typeof Connection>;
export type Toolkit = Read<typeof Toolkit>;
export type ConnectedAccount = Read<typeof ConnectedAccount>;
export type AuthConfig = Read<typeof AuthConfig>;
export type CredentialField = Read<typeof CredentialField>;
export type StartedConnection = Read<typeof StartedConnection>;
export type ToolkitParameter = Read<typeof Parameter>;
export type ComposioTool = Read<typeof ComposioTool>;
export type ActionVersions = Read<typeof ActionVersions>;
export type ToolkitEvent = Read<typeof ToolkitEvent>;
