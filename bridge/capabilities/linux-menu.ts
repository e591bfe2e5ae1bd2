/*
 * Collects the applications that a Linux desktop offers, by walking the "applications" folder
 * under each data root in order. menuEntries keys what it finds by file name, and readMenuEntry
 * parses one file's text without touching the disk. A folder or file that can't be read counts as
 * absent or empty, so it never fails the whole listing.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { extname, join } from 'node:path';

export interface MenuEntry {
  name: string;
  program: string;
  comment?: string;
}

/** The applications in the menus of a Linux desktop; the user's own entries come first and win. */
export function menuEntries(): MenuEntry[] {
  const { XDG_DATA_HOME, XDG_DATA_DIRS } = process.env;
  const roots = [
    XDG_DATA_HOME || join(homedir(), '.local/share'),
    ...(XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(':'),
  ];
  const found = new Map<string, MenuEntry | undefined>();
  for (const root of roots) {
    const folder = join(root, 'applications');
    for (const name of orNothing(() => readdirSync(folder)) ?? []) {
      if (extname(name) !== '.desktop' || found.has(name)) continue;
      // An entry that menus don't show is stored as undefined, so its file name still counts as
      // found and hides the same file in later roots.
      found.set(name, readMenuEntry(orNothing(() => readFileSync(join(folder, name), 'utf8')) ?? ''));
    }
  }
  return [...found.values()].filter((app) => app !== undefined);
}

function orNothing<T>(read: () => T): T | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

/** Nothing for entries that menus don't show. */
export function readMenuEntry(text: string): MenuEntry | undefined {
  const [, section = ''] = text.split(/^\[Desktop Entry\]\s*$/m);
  const values = new Map(
    section
      .split(/^\[/m)[0]!
      .split('\n')
      .map((line) => line.split(/\s*=\s*(.*)/s, 2) as [string, string]),
  );
  const is = (key: string) => values.get(key)?.trim() === 'true';
  const name = values.get('Name')?.trim();
  // `env LANG=C "/opt/My App/run" %U` loses its env prefix and gives /opt/My App/run from the
  // quoted group; `viewer %f` gives viewer.
  const program = values
    .get('Exec')
    ?.replace(/^env\s+(?:\w+=\S*\s+)*/, '')
    .match(/^"([^"]+)"|^\S+/);
  if (!name || !program || is('NoDisplay') || is('Hidden')) return undefined;
  return { name, program: program[1] ?? program[0], comment: values.get('Comment')?.trim() };
}
