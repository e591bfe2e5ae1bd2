import { SourceMap } from 'node:module';
import { fileURLToPath } from 'node:url';
import { isLoopbackHost } from '@/common/text/web-address.pure';
import { readHttp } from '@/system/http-read';

const TIME_LIMIT_MS = 2_000;
/** A development build sends its libraries along. */
const MOST_CHARS = 50_000_000;
const MAP_MARK = '//# sourceMappingURL=';

/**
 * Where something was written, as `file:line:column`. A development server sends scripts with other lines than their files
 * have, and maps that lead back. `built` is a place in such a script of the app that is shown at `url`.
 */
export async function findSource(url: string, built: string): Promise<string | null> {
  const [, script = '', line, column] = /^(.+):(\d+):(\d+)$/.exec(built) ?? [];
  if (!URL.canParse(script) || !URL.canParse(url)) return null;
  const address = new URL(script);
  const { origin } = address;
  // The page says it, and pages may say anything.
  if (origin !== new URL(url).origin || !isLoopbackHost(address.hostname)) return null;
  try {
    const text = await read(address);
    const mark = text.lastIndexOf(MAP_MARK);
    const map = new URL(text.slice(mark + MAP_MARK.length).split(/\s/, 1)[0]!, address);
    if (mark < 0 || (map.protocol !== 'data:' && map.origin !== address.origin)) return null;
    const found = new SourceMap(JSON.parse(await read(map))).findEntry(Number(line) - 1, Number(column) - 1);
    const file = 'originalSource' in found && fileOf(new URL(found.originalSource, address));
    return file ? `${file}:${found.originalLine + 1}:${found.originalColumn + 1}` : null;
  } catch {
    return null;
  }
}

async function read({ href }: URL): Promise<string> {
  const answer = await readHttp(href, {
    timeoutMs: TIME_LIMIT_MS,
    maxChars: MOST_CHARS,
    redirect: 'error',
  });
  if (!answer.answered || answer.status !== 200) throw new Error('The server has no such file.');
  return answer.body;
}

/** As the app's folder has it, or whole. Nothing for a library, whose elements the app only asks for. */
function fileOf(source: URL): string | undefined {
  const path = decodeURIComponent(source.pathname);
  if (path.includes('/node_modules/')) return undefined;
  if (source.protocol === 'file:') return fileURLToPath(source);
  return source.protocol === 'http:' ? path.replace(/^\/(?:@fs(?=\/))?/, '') : undefined;
}
