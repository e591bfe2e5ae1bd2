import type { BusinessSettings } from '@/common/records/business';
import type { BusinessRecord } from '@/src/components/records/record-body.pure';

const KEPT_BY_CLOUD = ['id', 'project_id', 'created_at', 'updated_at'];

/** A part of a map changed; one that was emptied is taken out. */
export function withPart(
  map: Readonly<Record<string, unknown>> | null | undefined,
  key: string,
  value: string,
): Record<string, unknown> {
  const { [key]: _, ...others } = map ?? {};
  return value.trim() ? { ...map, [key]: value } : others;
}

/** The whole profile as it is saved: what was emptied is cleared there too. */
export function settingsBody(profile: BusinessSettings): BusinessRecord {
  const entries = Object.entries(profile).filter(
    ([key, value]) => !KEPT_BY_CLOUD.includes(key) && value !== undefined,
  );
  return Object.fromEntries(
    entries.map(([key, value]) => {
      if (typeof value === 'string') return [key, value.trim() || null];
      const empty = typeof value === 'object' && value !== null && Object.keys(value).length === 0;
      return [key, empty ? null : value];
    }),
  );
}

const filled = (map: Readonly<Record<string, string>>) =>
  Object.fromEntries(
    Object.entries(map).flatMap(([key, value]) => (value.trim() ? [[key, value.trim()]] : [])),
  );

export const hasColors = (colors: Readonly<Record<string, string>>) => Object.keys(filled(colors)).length > 0;

/**
 * The first profile of a business: only what was filled in. Colours that came with a design before stay beside it; while
 * those can't be read, none is sent.
 */
export function firstProfile(
  texts: Readonly<Record<string, string>>,
  colors: Readonly<Record<string, string>>,
  stored: BusinessSettings | null,
): BusinessRecord {
  const brand_colors = { ...stored?.brand_colors, ...filled(colors) };
  return { ...filled(texts), ...(stored && hasColors(colors) && { brand_colors }) };
}
