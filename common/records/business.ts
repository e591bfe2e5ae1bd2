import { BUSINESS_FLAGS } from '@/common/business/business-flags';
import { anyRecord, flagOrNull, openRecord, optional, orNull, type Read, text } from './schema';

export type BusinessFlag = keyof typeof BUSINESS_FLAGS;

const switchable = () => optional(flagOrNull());
const FLAGS = Object.fromEntries(
  Object.keys(BUSINESS_FLAGS).map((name) => [name, switchable()]),
) as unknown as Record<BusinessFlag, ReturnType<typeof switchable>>;

/** What kind of business a project is. Agents are told of it. Null until it was set up. */
export const BusinessConfig = orNull(
  openRecord({
    business_type: optional(text()),
    business_subtype: optional(text()),
    display_name: optional(text()),
    currency: optional(text()),
    timezone: optional(text()),
    locale: optional(text()),
    ...FLAGS,
  }),
);

/**
 * How a business looks, speaks and is reached: the one place where a project's brand lives. Null until it was first
 * written. Agents write here too: a part may be of another type than the form would have made it, and stays so.
 */
export const BusinessSettings = orNull(
  openRecord({
    brand_colors: optional(anyRecord()),
    address: optional(anyRecord()),
    social_media_links: optional(anyRecord()),
  }),
);

export type BusinessConfig = NonNullable<Read<typeof BusinessConfig>>;
export type BusinessSettings = NonNullable<Read<typeof BusinessSettings>>;

/** The colours that are some. */
export const brandColors = (settings: BusinessSettings | null) =>
  Object.entries(settings?.brand_colors ?? {}).flatMap(([role, value]) =>
    typeof value === 'string' && value.trim() ? [{ role, value }] : [],
  );
