import { createHash, createHmac, randomBytes, scrypt, timingSafeEqual } from 'node:crypto';
import { promisify } from 'node:util';

const derive = promisify(scrypt) as (password: string, salt: string, length: number) => Promise<Buffer>;

/** A secret nobody can guess, with a prefix that says what it is for. */
export const mintSecret = (prefix = '') => prefix + randomBytes(24).toString('base64url');

/** What is stored of a secret, so that the database alone signs nobody in. */
export const digest = (secret: string) => createHash('sha256').update(secret).digest('hex');

function same(a: string, b: string): boolean {
  const [x, y] = [Buffer.from(a), Buffer.from(b)];
  return x.length === y.length && timingSafeEqual(x, y);
}

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16).toString('hex');
  return `${salt}:${(await derive(password, salt, 32)).toString('hex')}`;
}

export async function passwordMatches(password: string, stored: string | null): Promise<boolean> {
  const [salt, hash] = (stored ?? '').split(':');
  if (!salt || !hash) return false;
  return same((await derive(password, salt, 32)).toString('hex'), hash);
}

/** Whether the verifier is the one whose challenge was sent at the start of a sign-in. */
export function challengeMatches(verifier: string, challenge: string, method: string): boolean {
  const expected =
    method.toLowerCase() === 'plain' ? verifier : createHash('sha256').update(verifier).digest('base64url');
  return same(expected, challenge);
}

const sign = (text: string, key: string) => createHmac('sha256', key).update(text).digest('base64url');
const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');

export interface Claims {
  sub: string;
  session_id: string;
  exp: number;
}

export function signJwt(claims: Claims & Record<string, unknown>, key: string): string {
  const text = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`;
  return `${text}.${sign(text, key)}`;
}

/** The claims of a token that we signed and that is still good, else null. */
export function readJwt(token: string, key: string): Claims | null {
  const [head, body, signature, ...rest] = token.split('.');
  if (!head || !body || !signature || rest.length > 0) return null;
  if (!same(sign(`${head}.${body}`, key), signature)) return null;
  const claims: Claims = JSON.parse(Buffer.from(body, 'base64url').toString());
  return claims.exp * 1000 > Date.now() ? claims : null;
}
