import { addressOf } from '@/common/text/web-address.pure';

const MOST = 2;
const LINK = /https?:\/\/[^\s<>()[\]"'`]+[^\s<>"'`]*/gi;
const CODE = /```[\s\S]*?```|`[^`\n]*`/g;
const FILES = /\.(?:png|jpg|jpeg|gif|webp|svg|mp4|mov|webm|mp3|wav|pdf|zip|dmg)$/i;

/** The links of a text that get a card: the first two that lead to pages. Links inside code are examples. */
export function extractLinks(text: string | null | undefined): string[] {
  const prose = (text ?? '').replace(CODE, (code) => ' '.repeat(code.length));
  const found = new Map<string, string>();
  for (const [match] of prose.matchAll(LINK)) {
    const link = addressOf(match);
    const key = link.replace(/\/+$/, '').toLowerCase();
    if (!FILES.test(link) && !found.has(key)) found.set(key, link);
    if (found.size === MOST) break;
  }
  return [...found.values()];
}
