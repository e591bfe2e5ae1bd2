/*
 * Looks for a text or pattern in the files below a folder that pages may use. The pattern is
 * compiled once; then files are walked one by one, filtered by ending, read if they are small and
 * hold text, and matched line by line. Plain text is matched directly, a user's pattern under a
 * time limit. Reaching a limit ends the search with the hits found so far.
 */
import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { createContext, runInContext } from 'node:vm';
import type { FolderSearchResult, SearchHit, SearchOptions } from '@/common/channels/files';
import { HEAVY_DIRS } from '@/common/files/made-folders.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { escapeRegExp } from '@/common/text/escape-reg-exp.pure';
import { walkFolder } from '@/system/walk-folder';
import { validatePath } from './access-roots';
import { textIn } from './file-access';

/**
 * Larger files are passed over and don't count as scanned.
 */
const SEARCH_MAX_FILE_BYTES = 1024 * 1024;
const SEARCH_MAX_RESULTS = 500;
const MAX_HIT_CHARS = 400;
/** Longer than any sensible pattern takes for one file. */
const PATTERN_LIMIT_MS = 500;

/** Finds a text in the files of a folder, one hit for a line. What can't be read is skipped. */
export async function searchInDirectory(
  target: string,
  query: string,
  { regex = false, caseSensitive = false, include = '' }: SearchOptions = {},
): Promise<FolderSearchResult> {
  const folder = await validatePath(target);
  const found: FolderSearchResult = { results: [], truncated: false, scanned: 0 };
  const wanted = query.trim();
  if (wanted === '') return found;

  let matcher: RegExp;
  try {
    // `m` lets `^` and `$` match at every line when the whole text is tested first. Without `g`
    // the matcher carries no position from one text to the next.
    matcher = new RegExp(regex ? wanted : escapeRegExp(wanted), caseSensitive ? 'm' : 'im');
  } catch (error) {
    return { ...found, error: messageOf(error) || 'Invalid pattern' };
  }
  const endings = suffixesIn(include);
  const isWanted = (name: string) => endings.length === 0 || endings.some((ending) => name.endsWith(ending));
  const skips = (name: string) => HEAVY_DIRS.has(name);
  const hitsIn = regex ? withinLimit(matcher) : (text: string) => hitsOf(matcher, text);
  try {
    for await (const { path: relativePath, entry } of walkFolder(folder, { skips })) {
      if (!entry.isFile() || !isWanted(entry.name)) continue;
      const text = await readSearchable(join(folder, relativePath));
      if (text === undefined) continue;
      found.scanned++;
      for (const hit of hitsIn(text)) {
        found.results.push({ relativePath, ...hit });
        if (found.results.length < SEARCH_MAX_RESULTS) continue;
        return { ...found, truncated: true };
      }
    }
  } catch (error) {
    // Only the time limit becomes an answer; other errors, such as from walking the folder, reach
    // the caller.
    if ((error as NodeJS.ErrnoException).code !== 'ERR_SCRIPT_EXECUTION_TIMEOUT') throw error;
    return { ...found, error: 'This pattern takes too long. Try a simpler one.' };
  }
  return found;
}

/** "md, *.json" as endings of file names. */
function suffixesIn(include: string): string[] {
  // `*.json` becomes `.json` and `md` becomes `.md`. A lone `*` leaves nothing, which means every
  // file. Case counts, so `md` doesn't find `README.MD`.
  return include
    .split(',')
    .map((part) => part.trim().replace(/^\*/, ''))
    .filter(Boolean)
    .map((part) => (part.startsWith('.') ? part : `.${part}`));
}

type Hit = Omit<SearchHit, 'relativePath'>;

function hitsOf(matcher: RegExp, text: string): Hit[] {
  // Spares files without a match the splitting into lines.
  if (!matcher.test(text)) return [];
  return text.split('\n').flatMap((line, index) => {
    // `search` gives -1 for no match, which becomes 0; a match at the very start becomes column 1.
    const column = line.search(matcher) + 1;
    // A packed file can be one enormous line.
    return column > 0 ? [{ line: index + 1, column, text: line.slice(0, MAX_HIT_CHARS).trimEnd() }] : [];
  });
}

/** Some patterns need ages for the wrong text, and everything in this process would wait for them. */
function withinLimit(matcher: RegExp): (text: string) => Hit[] {
  // The time limit only holds for code started through `vm`, so the matching is called from inside
  // the context. The text travels in the shared object.
  const call = { text: '', run: () => hitsOf(matcher, call.text) };
  const context = createContext({ call });
  return (text) => {
    call.text = text;
    // The limit applies to each file anew, not to the whole search.
    return runInContext('call.run()', context, { timeout: PATTERN_LIMIT_MS });
  };
}

async function readSearchable(path: string): Promise<string | undefined> {
  try {
    if ((await stat(path)).size > SEARCH_MAX_FILE_BYTES) return undefined;
    const bytes = await readFile(path);
    return bytes.subarray(0, 1024).includes(0) ? undefined : textIn(bytes);
  } catch {
    // A file that vanished or can't be opened must not end the search.
    return undefined;
  }
}
