import { createServer, type Server } from 'node:http';
import { isFromSameUser } from '@/system/same-user';

const EXTENSION_ORIGIN = /^chrome-extension:\/\/([\w-]+)$/;

/** Which extension a request comes from. A browser sets the origin itself: no page can take an extension's. */
export const extensionIdOf = (origin: string | undefined): string | undefined =>
  EXTENSION_ORIGIN.exec(origin ?? '')?.[1];

export const isTrustedExtensionOrigin = (origin: string | undefined): boolean =>
  extensionIdOf(origin) !== undefined;

/** Where extensions of the owner's browser fetch the token that they connect with. Pages are told nothing, and neither are other users. */
export function createTokenEndpoint(getToken: () => string): Server {
  return createServer(async (request, response) => {
    const { origin } = request.headers;
    if (request.url !== '/token') {
      response.writeHead(404).end('Not found');
      return;
    }
    if (!origin || !isTrustedExtensionOrigin(origin) || !(await isFromSameUser(request.socket))) {
      console.warn(`[Extension] Rejected token request from untrusted origin: ${origin || '(none)'}`);
      response.writeHead(403).end('Forbidden');
      return;
    }
    response.setHeader('Access-Control-Allow-Origin', origin);
    response.setHeader('Vary', 'Origin');
    response.setHeader('Access-Control-Allow-Methods', 'GET');
    if (request.method === 'OPTIONS') {
      response.writeHead(204).end();
      return;
    }
    response.writeHead(200, { 'Content-Type': 'text/plain' }).end(getToken());
    console.log('[Extension] Auth token served to Chrome extension');
  });
}
