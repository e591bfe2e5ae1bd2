import { Failure } from './failure';
import type { DesktopSignIn } from './rows';

/**
 * Where a browser goes back to after a sign-in. Tokens travel in that address, so only pages of this computer
 * may be named; anything else ends on a page of our own.
 */
export function localAddress(address: string | undefined | null): string | null {
  if (!address || !URL.canParse(address)) return null;
  const { protocol, hostname } = new URL(address);
  const local = ['localhost', '127.0.0.1', '[::1]'].includes(hostname) || hostname.endsWith('.localhost');
  return local && /^https?:$/.test(protocol) ? address : null;
}

function withValues(address: string, part: 'search' | 'hash', values: Record<string, string>): string {
  const url = new URL(address);
  const merged = new URLSearchParams(url[part].slice(1));
  for (const [name, value] of Object.entries(values)) merged.set(name, value);
  url[part] = merged.toString();
  return url.href;
}

export const withCode = (address: string, code: string) => withValues(address, 'search', { code });
export const withTokens = (address: string, values: Record<string, string>) =>
  withValues(address, 'hash', values);

/** Both places, because some callers read the query and others the fragment. */
export function withError(address: string, error: string, description: string): string {
  const values = { error, error_description: description };
  return withValues(withValues(address, 'search', values), 'hash', values);
}

export type CodeChallenge = Pick<DesktopSignIn, 'code_challenge' | 'code_challenge_method'>;

export function needAddress(email: unknown): string {
  const address = typeof email === 'string' ? email.trim() : '';
  if (!/^[^\s@]+@[^\s@]+$/.test(address))
    throw new Failure(400, 'validation_failed', 'Unable to validate email address: invalid format');
  return address;
}
