import { recordOf, textOf } from '@/common/daemon/json.pure';

/** What went wrong, in the words of whatever was thrown. */
export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/**
 * Why a request got no answer. "fetch failed" alone helps nobody: the reason stands behind it, and has only a code when
 * several addresses failed.
 */
export function messageOfRequest(error: unknown): string {
  const { message, code } = recordOf(error instanceof Error ? error.cause : undefined);
  return textOf(message) || textOf(code) || messageOf(error);
}

/** The words in a refusal of the cloud, in either of its forms: its own, or that of its framework. Empty when it gives none. */
export function wordsOfRefusal(payload: unknown): string {
  const { error, message } = recordOf(payload);
  const said = recordOf(error).message ?? message;
  if (Array.isArray(said)) return said.filter((part) => typeof part === 'string').join('; ');
  return typeof said === 'string' ? said : '';
}

/** What a service says that has no words for it: a bare number, or a page meant for a browser. */
const WORDLESS =
  /^\s*(?:Upstream \d+\s*$|.*\(upstream 5\d\d\)\.?\s*$|The server refused this \(5\d\d\) without|<!doctype|<html)/i;
/** Goes on with an address and a code, which help whoever reads the log. */
const UNREACHABLE = /^Couldn't reach (?:Brimlet \(|the service)/;

/** The system's own: "ENOTDIR: not a directory, mkdir '/home/ada/Brimlet'". */
const OF_THE_SYSTEM =
  /^(?:Error(?: invoking remote method '[^']+')?: )*(E[A-Z]+): ([^,]+), \w+(?: '(.+?)'(?=$| -> '))?/;

/** A failure as it is shown: what doesn't speak to a person is told as what it means to them. */
export function failureInWords(reason: string): string {
  const said = reason.replace(/^Internal daemon error: /, '');
  if (WORDLESS.test(said)) return 'Brimlet’s cloud can’t answer right now. Try again in a moment.';
  if (UNREACHABLE.test(said))
    return 'Brimlet’s cloud can’t be reached right now. Check your connection, then try again.';
  const [, code, what, place] = OF_THE_SYSTEM.exec(said) ?? [];
  if (code === 'ENOENT' && place) return `There is no ${place} on this computer any more.`;
  if (what) return `This computer refused it: ${[what, place].filter(Boolean).join(', ')}.`;
  // Only the app itself can start it.
  if (said === 'Brimlet Code daemon not running.')
    return `${said} If it doesn’t come back, start Brimlet again.`;
  return reason;
}

/** Whatever was thrown, as it is shown. */
export const thrownInWords = (error: unknown): string => failureInWords(messageOf(error));
