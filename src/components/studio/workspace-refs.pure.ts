/** Finds where a message speaks of a creative workspace, however it is written. */

/** `@"Summer film"` */
const QUOTED = /@["“]([^"”\n]+)["”]/g;
/** `@summer-film` */
const HYPHENATED = /@([\p{L}\p{M}\p{N}]+(?:-[\p{L}\p{M}\p{N}]+)*)/gu;
/** "video workspace 2", as the app itself calls one without a name */
const NUMBERED = /\b(\p{L}+) workspace (\d+)\b/giu;

export interface WorkspaceRef {
  raw: string;
  /** What the daemon is asked for. */
  query: string;
}

/** Each workspace once. */
export function findWorkspaceRefs(text: string): WorkspaceRef[] {
  const found = new Map<string, WorkspaceRef>();
  const add = (raw: string, name = '') => {
    const query = name.toLowerCase().trim();
    if (query && !found.has(query)) found.set(query, { raw, query });
  };
  for (const [raw, name] of text.matchAll(QUOTED)) add(raw, name);
  for (const { 0: raw, 1: name, index } of text.matchAll(HYPHENATED)) {
    if (!/[\p{L}\p{M}\p{N}]/u.test(text[index - 1] ?? '')) add(raw, name?.replaceAll('-', ' '));
  }
  for (const [raw, kind, number] of text.matchAll(NUMBERED)) add(raw, `${kind} workspace ${number}`);
  return [...found.values()];
}
