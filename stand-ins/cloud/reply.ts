import type { ServerResponse } from 'node:http';

/**
 * An answer that is more than "200 with this JSON". A function as its body writes the answer itself.
 */
export class CloudReply {
  constructor(
    readonly status: number,
    readonly body: unknown,
    readonly headers: Record<string, string> = {},
  ) {}
}

export type StreamBody = (response: ServerResponse) => void;

export const created = (body: unknown) => new CloudReply(201, body);
export const redirect = (to: string) => new CloudReply(303, '', { location: to });

/** A page of our own. It may run only its own script and talk only to this server. */
export function page(html: string, status = 200): CloudReply {
  return new CloudReply(status, html, {
    'content-type': 'text/html; charset=utf-8',
    'content-security-policy':
      "default-src 'none'; style-src 'unsafe-inline'; script-src 'unsafe-inline'; connect-src 'self'; img-src 'self' data:; base-uri 'none'; form-action 'none'; frame-ancestors 'none'",
    'referrer-policy': 'no-referrer',
    'cache-control': 'no-store',
  });
}
