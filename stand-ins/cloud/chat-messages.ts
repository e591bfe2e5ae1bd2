import { createHmac, createPublicKey, timingSafeEqual, verify } from 'node:crypto';
import type { IncomingHttpHeaders } from 'node:http';

/** Messages of chat apps: whether they really come from there, and what they say. */

export interface ChatConfig {
  app_type?: string;
  bot_token?: string;
  webhook_secret?: string;
  verify_token?: string;
  app_config?: Record<string, string>;
}

const equal = (a: string, b: string) => {
  const [x, y] = [Buffer.from(a), Buffer.from(b)];
  return x.length > 0 && x.length === y.length && timingSafeEqual(x, y);
};

const hmac = (secret: string, bytes: Buffer) => createHmac('sha256', secret).update(bytes);

/** The secret that signs messages, wherever the app's settings keep it. */
function signingSecret({ webhook_secret, verify_token, app_config = {} }: ChatConfig): string {
  const named = Object.entries(app_config).find(([key]) => /secret|public_key/.test(key))?.[1];
  return webhook_secret || named || verify_token || '';
}

const FIVE_MINUTES = 300;

export function isGenuine(config: ChatConfig, headers: IncomingHttpHeaders, bytes: Buffer): boolean {
  const secret = signingSecret(config);
  if (!secret) return false;
  const header = (name: string) => String(headers[name] ?? '');
  if (config.app_type === 'telegram') return equal(header('x-telegram-bot-api-secret-token'), secret);
  if (config.app_type === 'line')
    return equal(header('x-line-signature'), hmac(secret, bytes).digest('base64'));
  if (config.app_type === 'slack') {
    const at = header('x-slack-request-timestamp');
    const fresh = Math.abs(Date.now() / 1000 - Number(at)) < FIVE_MINUTES;
    const signed = Buffer.concat([Buffer.from(`v0:${at}:`), bytes]);
    return fresh && equal(header('x-slack-signature'), `v0=${hmac(secret, signed).digest('hex')}`);
  }
  if (config.app_type === 'discord') return isSignedByDiscord(secret, headers, bytes);
  return equal(header('x-webhook-secret'), secret);
}

/** The fixed start of an Ed25519 key in the form that Node reads. */
const KEY_START = Buffer.from('302a300506032b6570032100', 'hex');

function isSignedByDiscord(publicKey: string, headers: IncomingHttpHeaders, bytes: Buffer): boolean {
  const at = Buffer.from(String(headers['x-signature-timestamp'] ?? ''));
  const signature = Buffer.from(String(headers['x-signature-ed25519'] ?? ''), 'hex');
  const raw = Buffer.from(publicKey, 'hex');
  if (raw.length !== 32 || signature.length !== 64) return false;
  const key = createPublicKey({ key: Buffer.concat([KEY_START, raw]), format: 'der', type: 'spki' });
  return verify(null, Buffer.concat([at, bytes]), key, signature);
}

// biome-ignore lint/suspicious/noExplicitAny: each chat app sends a shape of its own.
type Sent = any;

/** What people wrote, also below a picture. Some apps send several messages at once. */
export function chatMessageTexts(body: Sent): string[] {
  const sent: Sent[] = Array.isArray(body?.events) ? body.events : [body];
  return sent.flatMap((one) => {
    const found =
      one?.message?.text ?? one?.message?.caption ?? one?.event?.text ?? one?.data?.options?.[0]?.value;
    const said = found ?? one?.text ?? one?.content ?? one?.message;
    return (typeof said === 'string' && said.trim()) || [];
  });
}

/** Some apps first ask whether anybody is there, and want their own word back. */
export function greetingOf(body: Sent): object | null {
  if (body?.type === 'url_verification') return { challenge: body.challenge };
  return body?.type === 1 ? { type: 1 } : null;
}
