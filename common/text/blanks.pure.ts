import { anyPattern } from './any-pattern.pure';

/** Marks that hold neither a letter nor a digit are no emphasis, but blanks to fill in, signs of notes, or "*.*". */
export const BLANKS = anyPattern('u', [
  // Behind "!" or ")" they end one emphasis and begin the next, as in "_(a)_/_(b)_".
  /(?<![\p{L}\p{N}\p{Pe}!?_\\])_+(?:[^\p{L}\p{N}\s_\\]+_+)+/u,
  // Of two stars, agents have them around the "–" and "✓" of a table.
  /(?<![\p{L}\p{N}\p{Sc}\p{Pe}!?%*\\])\*[^\p{L}\p{N}\s*\\]+\*(?![\p{L}\p{N}*])/u,
  // "Name:____, date:____". A whole line of them is a rule.
  /(?<![_\\])_{4,}(?=[^\s_])/u,
  // "[__] yes" and "(*) required".
  /(?<=\p{Ps})[*_~]+(?=\p{Pe})/u,
]);
