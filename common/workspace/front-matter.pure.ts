/** The lines ahead of a text in which its author says what it is, such as in a `SKILL.md`. */

/**
 * A file's head between its lines of dashes, and what follows; a head without an end is text. On Windows some begin with a mark,
 * and lines end otherwise.
 */
export function splitFrontmatter(file: string): { head: string; body: string } {
  const text = file.replace(/^\uFEFF/, '');
  const end = text.startsWith('---') ? text.indexOf('\n---', 3) : -1;
  if (end < 0) return { head: '', body: text };
  return { head: text.slice(3, end).replace(/\r$/, ''), body: text.slice(end + 4).replace(/^[\r\n]+/, '') };
}

/** Nobody checks how these heads are written: what can't be read here is left out, never guessed. */
export function parseSkillFrontmatter(text: string): { name?: string; description?: string } {
  const found: { name?: string; description?: string } = {};
  const lines = splitFrontmatter(text).head.split(/\r?\n/);
  lines.forEach((line, at) => {
    const [, key, rest = ''] = /^(name|description) *: *(.*)$/i.exec(line) ?? [];
    if (!key) return;
    const after = lines.slice(at + 1);
    const end = after.findIndex((next) => !/^\s+\S/.test(next));
    const more = after.slice(0, end < 0 ? undefined : end).map((next) => next.trim());
    const value = [rest.replace(/^[>|]-?\s*$/, '').trim(), ...more]
      .join(' ')
      .trim()
      .replace(/^(["'])(.*)\1$/, '$2')
      .trim();
    if (value) found[key.toLowerCase() as 'name' | 'description'] = value;
  });
  return found;
}
