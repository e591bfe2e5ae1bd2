import { plainLetters } from '@/common/text/search-text.pure';

/**
 * How folders of projects, apps and agents are named: a readable name, then the owner's id.
 * Lookups go by the id; the name is only a label and may grow old.
 */

const UUID_START = /^[0-9a-f]{8}-[0-9a-f]{4}-/i;
const MAX_SLUG = 32;

/** The first eight characters of a UUID; any other id whole. */
export function shortId(id: string | null | undefined): string {
  const trimmed = (id ?? '').trim();
  return UUID_START.test(trimmed) ? trimmed.slice(0, 8) : trimmed;
}

/** A value as one folder name; nothing that arrives over the network can lead out of the root. */
export function segment(value: string | null | undefined, fallback: string): string {
  const safe = (value ?? '')
    .trim()
    .toLowerCase()
    .replace(/[^a-z0-9-]/g, '-')
    .replace(/^-+|-+$/g, '');
  return safe || fallback;
}

function slug(name: string | null | undefined): string {
  return plainLetters(name ?? '')
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-+/, '')
    .slice(0, MAX_SLUG)
    .replace(/-+$/, '');
}

/** Name and id as one folder name; a long name is cut, never the id. */
export function namedSegment(name: string | null | undefined, id: string): string {
  const label = slug(name);
  return label ? `${label}-${id}` : segment(id, 'id');
}

/** Whether a folder is named for the owner with this id, on any computer. */
export const isNamedFor = (name: string, id: string): boolean =>
  [id, shortId(id)].some((own) => own !== '' && (name === own || name.endsWith(`-${own}`)));
