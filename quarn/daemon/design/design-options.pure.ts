import { appRoute } from '@/common/apps/app-route.pure';
import { isRecord, parseJson, parseRecord } from '@/common/daemon/json.pure';
import type { DesignOption, DesignOptionSet } from '@/common/design/design-records';
import { isAbsolutePath } from '@/common/files/path-text.pure';
import { clamp } from '@/common/text/text-clamp.pure';

/**
 * The variants of an app that its team offers the owner: each one a route of the running app, declared in a file of its code.
 * The owner's choice is written back there.
 */

export const OPTIONS_FILE = 'design/options.json';
const MAX_OPTIONS = 6;
const MAX_NAME = 60;
const MAX_NOTE = 160;
const SCHEME = /^[a-z][a-z\d+.-]*:/i;

const NONE: DesignOptionSet = { declared: false, options: [], chosen: null, notes: [] };

/** Shown as where a layout came from, so it names nothing outside the project. */
function cleanSource(value: unknown): string | null {
  const source = typeof value === 'string' ? value.trim().replace(/^\.\//, '') : '';
  const leaves = isAbsolutePath(source) || SCHEME.test(source) || source.split(/[\\/]/).includes('..');
  return source && !leaves ? source : null;
}

function readOption(entry: unknown): DesignOption | undefined {
  if (!isRecord(entry)) return undefined;
  const route = appRoute(entry.route);
  const id = clamp(entry.id, MAX_NAME);
  if (!route || !id) return undefined;
  return {
    id,
    name: clamp(entry.name, MAX_NAME) || id,
    route,
    note: clamp(entry.note ?? entry.description, MAX_NOTE) || null,
    source: cleanSource(entry.source ?? entry.file ?? entry.from),
  };
}

export function readDesignOptions(text: string | undefined): DesignOptionSet {
  if (!text) return NONE;
  const value = parseJson(text);
  const unusable = (note: string) => ({ ...NONE, declared: true, notes: [`${OPTIONS_FILE} ${note}`] });
  if (value === undefined)
    return unusable('is not valid JSON, so we cannot read the design options from it.');
  if (!isRecord(value)) return unusable('does not describe any design options.');

  const entries = Array.isArray(value.options) ? value.options : [];
  const usable = new Map<string, DesignOption>();
  for (const entry of entries) {
    const option = readOption(entry);
    if (option && !usable.has(option.id)) usable.set(option.id, option);
  }
  const options = [...usable.values()].slice(0, MAX_OPTIONS);
  const notes: string[] = [];
  if (usable.size > MAX_OPTIONS)
    notes.push(
      `Showing the first ${MAX_OPTIONS} of ${usable.size} options — the rest are in ${OPTIONS_FILE}.`,
    );
  const named = clamp(value.chosen, MAX_NAME);
  const chosen = options.find(({ id }) => id === named)?.id ?? null;
  if (named && !chosen)
    notes.push(`${OPTIONS_FILE} says "${named}" was chosen, but no option has that name.`);
  if (entries.length === 0) notes.push(`${OPTIONS_FILE} has no options in it yet.`);
  else if (options.length === 0)
    notes.push(`${OPTIONS_FILE} lists options, but none of them name both an id and a route we can open.`);
  return { declared: true, options, chosen, notes };
}

/** The file with the owner's choice in it; nothing when no option has that id. */
export function withChoice(text: string | undefined, id: string): string | undefined {
  if (!readDesignOptions(text).options.some((option) => option.id === id)) return undefined;
  return `${JSON.stringify({ ...parseRecord(text!), chosen: id }, null, 2)}\n`;
}
