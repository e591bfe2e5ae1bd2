import { CloudError } from '@/src/actions/cloud-error';
import { coreApiUrl } from './core-api-url';

/** A host that is silent for this long sends no more. A large file may take many minutes. */
const SILENT_MS = 30_000;

/** The beginning of what stands at a web address, however much stands there. */
export async function readWebFile(
  url: string,
  most: number,
): Promise<{ bytes: Buffer; whole: boolean } | { status: number; statusText: string }> {
  if (!/^https?:\/\//i.test(url)) throw new CloudError('Only web addresses can be read.');
  const silence = new AbortController();
  const limit = setTimeout(
    () => silence.abort(new CloudError('The file’s host doesn’t answer. Try again.')),
    SILENT_MS,
  );
  try {
    const answer = await fetch(url, { cache: 'no-store', signal: silence.signal });
    if (!answer.ok) {
      await answer.body?.cancel();
      return { status: answer.status, statusText: answer.statusText };
    }
    const body: AsyncIterable<Uint8Array> | null = answer.body;
    const parts: Uint8Array[] = [];
    let size = 0;
    // Leaving the loop ends the transfer.
    for await (const part of body ?? []) {
      limit.refresh();
      parts.push(part);
      size += part.length;
      if (size > most) break;
    }
    return { bytes: Buffer.concat(parts).subarray(0, most), whole: size <= most };
  } finally {
    clearTimeout(limit);
  }
}

/** Whether an address belongs to the account's own cloud: the backend itself, or a host beside it that keeps files. */
export function isOwnCloud(url: string, backend = coreApiUrl()): boolean {
  const [given, own] = [URL.parse(url), new URL(backend)];
  if (given?.origin === own.origin) return true;
  const [, ...domain] = own.hostname.split('.');
  const hasSiblings = domain.length > 1 && /[a-z]$/i.test(own.hostname);
  return hasSiblings && given?.protocol === 'https:' && given.hostname.endsWith(`.${domain.join('.')}`);
}
