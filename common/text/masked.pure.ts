/** What stands in the place of a secret in all that is recorded. */
export const MASK = '[redacted]';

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
