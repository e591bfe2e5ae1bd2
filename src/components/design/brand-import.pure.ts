import { BRAND_ROLES } from '@/common/design/brand.pure';
import type { ColorCandidate } from '@/common/design/design-records';

/** What a colour can be chosen for. */
export const COLOUR_ROLES: readonly string[] = [...BRAND_ROLES, 'accent'];

/** One colour for each role, one role for each colour. */
export type Assignment = Readonly<Record<string, string>>;

/** The roles that the file's own names suggest. The most used colours come first, so they win. */
export function suggested(colors: readonly ColorCandidate[]): Assignment {
  const roles: Record<string, string> = {};
  for (const { role, hex } of colors) if (role && !(role in roles)) roles[role] = hex;
  return roles;
}

/** Gives a colour another role; without one it is left out. */
export function assign(roles: Assignment, hex: string, role: string): Assignment {
  const others = Object.entries(roles).filter(([name, color]) => color !== hex && name !== role);
  return Object.fromEntries(role ? [...others, [role, hex]] : others);
}

export const roleOf = (roles: Assignment, hex: string): string =>
  Object.keys(roles).find((role) => roles[role] === hex) ?? '';
