import { SourceMap } from 'node:module';
import { fileURLToPath } from 'node:url';
import { parseJson, recordOf, textOf } from '@/common/daemon/json.pure';
import { isLoopbackHost } from '@/common/text/web-address.pure';
import { readHttp } from '@/system/http-read';

const TIME_LIMIT_MS = 2_000;
/** A development build sends its libraries along. */
const MOST_CHARS = 50_000_000;
/** How React names places in scripts that ran on the server. */
const ON_SERVER = 'about://React/';
const MAP_MARK = '//# sourceMappingURL=';

/**
 * Where something was written, as `file:line:column`. A development server sends scripts with other lines than their files
 * have, and maps that lead back. `built` is a place in such a script of the app that is shown at `url`.
 */
export async function findSource(url: string, built: string): Promise<string | null> {
  const [, script = '', line, column] = /^(.+):(\d+):(\d+)$/.exec(built) ?? [];
  if (!URL.canParse(script) || !URL.canParse(url)) return null;
  if (script.startsWith(ON_SERVER)) return askNext(new URL(url), script, Number(line), Number(column));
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

/** Only the server itself can read the scripts that it ran. */
async function askNext(app: URL, file: string, line: number, column: number): Promise<string | null> {
  if (!isLoopbackHost(app.hostname)) return null;
  // Next 15 and 16 have different names for the same.
  const frame = {
    file,
    methodName: '',
    arguments: [],
    line1: line,
    column1: column,
    lineNumber: line,
    column,
  };
  const answer = await readHttp(new URL('/__nextjs_original-stack-frames', app).href, {
    method: 'POST',
    body: JSON.stringify({ frames: [frame], isServer: true, isEdgeServer: false, isAppDirectory: true }),
    timeoutMs: TIME_LIMIT_MS,
    redirect: 'error',
  });
  const said = answer.answered && answer.status === 200 ? parseJson(answer.body) : null;
  const first: unknown = Array.isArray(said) ? said[0] : null;
  const found = recordOf(recordOf(recordOf(first).value).originalStackFrame);
  const path = textOf(found.file);
  const at = [found.line1 ?? found.lineNumber, found.column1 ?? found.column];
  if (!path || path.includes('node_modules/') || !at.every(Number.isInteger)) return null;
  return [path, ...at].join(':');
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
