import { anyPattern } from './any-pattern.pure';

/** Marks that hold neither a letter nor a digit are no emphasis, but blanks to fill in, signs of notes, or "*.*". */
export const BLANKS = anyPattern('u', [
  /(?<![\p{L}\p{N}_\\])_+(?:[^\p{L}\p{N}\s_\\]+_+)+/u,
  // Of two stars, agents have them around the "–" and "✓" of a table.
  /(?<![\p{L}\p{N}*\\])\*[^\p{L}\p{N}\s*\\]+\*(?![\p{L}\p{N}*])/u,
  // "Name:____, date:____". A whole line of them is a rule.
  /(?<![_\\])_{4,}(?=[^\s_])/u,
  // "35 €*, 18 €*" and "10 %**": behind a word no emphasis begins, and none ends where none has begun in the line.
  /(?<=[\p{LC}\p{N}\p{Sc}\p{Pe}%°])(?<!(?<![\p{LC}\p{N}\p{Sc}\p{Pe}%°*\\])\*{1,3}[^\s*][^\n]{0,1000})\*{1,3}(?![^\s\p{P}])/u,
  // "[__] yes" and "(*) required".
  /(?<=\p{Ps})[*_~]+(?=\p{Pe})/u,
]);
