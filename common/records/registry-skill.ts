import {
  anything,
  dictionary,
  flag,
  id,
  listIn,
  listOf,
  number,
  numberOrText,
  type Read,
  record,
  shaped,
  text,
  textOr,
  texts,
  withDefault,
} from './schema';

/** A skill that Brimlet's own team has looked at. */
export const RegistrySkill = record({
  id: id(),
  name: textOr(''),
  /** Who publishes it. */
  provider: text(),
  description: text(),
  category: textOr(''),
  /** How it is installed: the line that one would type. */
  command: textOr(''),
  reference_url: textOr(''),
  skill_image_url: text(),
  skill_provider_image_url: text(),
  /** The variables that it needs, each with what it is for. */
  env_vars: withDefault(dictionary(textOr('')), {}),
});

/** Some of the registry's skills, and how many there are. */
export const RegistryPage = record({ data: listOf(RegistrySkill), total: number() });

const MarketplaceSkill = shaped(
  record({
    id: numberOrText(),
    name: textOr(''),
    emoji: textOr(''),
    category: textOr('general'),
    description: textOr(''),
    version: textOr('1.0.0'),
    dependencies: texts(),
    configFields: listIn(anything()),
  }),
  ({ id: own, ...skill }) => ({ ...skill, id: String(own), status: 'available' }),
);

/** What the outside marketplace answers. */
export const MarketplaceReply = record({
  success: flag(),
  data: withDefault(
    shaped(record({ skills: listOf(MarketplaceSkill) }), ({ skills }) => skills),
    [],
  ),
});

export type MarketplaceSkill = Read<typeof MarketplaceSkill>;
export type RegistrySkill = Read<typeof RegistrySkill>;
export type RegistryPage = Read<typeof RegistryPage>;
