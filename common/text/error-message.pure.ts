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
  /^(?:Error(?: invoking remote method '[^']+')?: )*(E[A-Z]+): ([^,]+), (\w+)(?: '(.+?)'(?=$| -> '))?/;

/** What a person can do about a refusal of this computer. */
function refusalOfSystem(code: string, what: string, during: string, place: string | undefined): string {
  const there = place ?? 'this folder';
  // Too many watched folders are called the same.
  if ((code === 'ENOSPC' || code === 'EDQUOT') && during !== 'watch')
    return 'This computer’s disk is full. Make room, then try again.';
  if (code === 'EROFS')
    return `Nothing can be written to ${there}: its disk is read-only. Make it writable, then try again.`;
  // Windows says the one of an open file, and the other of a folder with something open in it.
  if (code === 'EBUSY' || (code === 'EPERM' && during === 'rename' && /^[a-z]:\\/i.test(there)))
    return `${there} is open in another program. Close it there, then try again.`;
  if (code === 'EACCES' || code === 'EPERM')
    return `Brimlet isn’t allowed to use ${there}. Change who may use it, then try again.`;
  // A read-only disk says the same as one that is gone.
  if (code === 'ENOENT' && during === 'mkdir')
    return `The folder ${there} can’t be made. Check that its disk is there and can be written to, then try again.`;
  if (code === 'ENOENT' && place) return `There is no ${place} on this computer any more.`;
  return `This computer refused it: ${[what, place].filter(Boolean).join(', ')}.`;
}

/** A failure as it is shown: what doesn't speak to a person is told as what it means to them. */
export function failureInWords(reason: string): string {
  const said = reason.replace(
    /^(?:Error(?: invoking remote method '[^']+')?: )*(?:Internal daemon error|Configuration save failed): /,
    '',
  );
  if (WORDLESS.test(said)) return 'Brimlet’s cloud can’t answer right now. Try again in a moment.';
  if (UNREACHABLE.test(said))
    return 'Brimlet’s cloud can’t be reached right now. Check your connection, then try again.';
  const [, code, what, during, place] = OF_THE_SYSTEM.exec(said) ?? [];
  if (code && what && during) return refusalOfSystem(code, what, during, place);
  // Only the app itself can start it.
  if (said === 'Brimlet Code daemon not running.')
    return `${said} If it doesn’t come back, start Brimlet again.`;
  return reason;
}

/** Whatever was thrown, as it is shown. */
export const thrownInWords = (error: unknown): string => failureInWords(messageOf(error));
