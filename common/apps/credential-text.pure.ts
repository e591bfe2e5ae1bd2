import type { ApiAuth } from './api-calls';

const HAS_SCHEME = /^(?:bearer|basic|token|digest)\s/i;

/** A credential as a request carries it. Somebody may have typed or stored it with its first word already. */
export function credentialValue(kind: ApiAuth['kind'], raw: string): string {
  const text = raw.trim();
  if (!text || kind === 'apiKey' || HAS_SCHEME.test(text)) return text;
  if (kind !== 'basic') return `Bearer ${text}`;
  return `Basic ${text.includes(':') ? toBase64(text) : text}`;
}

/** Of the text's UTF-8 bytes: a header can't carry a password with other letters as it stands. */
const toBase64 = (text: string) => btoa(String.fromCharCode(...new TextEncoder().encode(text)));
