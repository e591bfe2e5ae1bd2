/** What stands in the place of a secret in all that is recorded. */
export const MASK = '[redacted]';

/** What the name of a field or a setting has in it that holds a secret. */
export const NAMES_A_SECRET = /token|secret|pass(?:w|phrase)|_(?:pass|pwd)$|api_?key|credential/i;

/** Whether a text is kept as it was written, but for the secrets in it. */
export function isKeptAs(kept: string, written: string): boolean {
  const [first = '', ...others] = kept.split(MASK);
  const last = others.pop();
  if (last === undefined) return kept === written;
  if (!written.startsWith(first)) return false;
  let from = first.length;
  for (const part of others) {
    const at = written.indexOf(part, from);
    if (at < 0) return false;
    from = at + part.length;
  }
  return written.endsWith(last) && written.length - last.length >= from;
}
