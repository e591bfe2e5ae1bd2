import {
  flag,
  id,
  listIn,
  optional,
  optionalText,
  type Read,
  record,
  text,
  textOr,
  texts,
  wordOf,
} from './schema';

/** A kind of app as the account offers it. */
const OfferedAppType = record({
  /** The stack: the two kinds of backend service share one type. */
  id: id(),
  type: textOr(''),
  label: textOr(''),
  framework: textOr(''),
  deployable: flag(),
  creatable: flag(),
  deployTarget: text(),
  previewKind: wordOf('none', 'url', 'chat'),
  scaffoldHint: textOr(''),
});

export const AppTypes = record({ appTypes: listIn(OfferedAppType) });

/** What the cloud tells about a stack, as far as a person choosing one wants to know. */
const ManifestEntry = record({ id: id(), description: optionalText(), outcomes: optional(texts()) });

export const Manifests = record({ manifests: listIn(ManifestEntry) });

export type AppTypes = Read<typeof AppTypes>;
export type Manifests = Read<typeof Manifests>;
export type OfferedAppType = Read<typeof OfferedAppType>;
export type ManifestEntry = Read<typeof ManifestEntry>;
