import { anyPattern } from './any-pattern.pure';

/** Where emphasis begins: "**so**", "(a)**(b)**" and "sub**string**", but not "35 €*, 18 €*". */
const BEGINNING = /(?<!\\)\*{1,3}(?:[^\s\p{P}]|\p{Ps}|(?<![\p{LC}\p{N}\p{Sc}\p{Pe}%°]\*{1,3})[^\s*])/u;
/** The rest of its paragraph, item or row of a table. */
const SAME_BLOCK = /(?:[^\n]|\n(?![ \t]*(?:[\n|]|[-+*][ \t]))){0,1000}/u;

/** Marks that hold neither a letter nor a digit are no emphasis, but blanks to fill in, signs of notes, or "*.*". */
export const BLANKS = anyPattern('u', [
  // Behind "!" or ")" they end one emphasis and begin the next, as in "_(a)_/_(b)_".
  /(?<![\p{L}\p{N}\p{Pe}!?_\\])_+(?:[^\p{L}\p{N}\s_\\]+_+)+/u,
  // Of two stars, agents have them around the "–" and "✓" of a table.
  /(?<![\p{L}\p{N}\p{Sc}\p{Pe}!?%*\\])\*[^\p{L}\p{N}\s*\\]+\*(?![\p{L}\p{N}*])/u,
  // "Name:____, date:____". A whole line of them is a rule.
  /(?<![_\\])_{4,}(?=[^\s_])/u,
  // "35 €*, 18 €*" and "10 %**": behind a word, where no emphasis has begun that they could end.
  new RegExp(
    `(?<=[\\p{LC}\\p{N}\\p{Sc}\\p{Pe}%°])(?=\\*)(?<!${BEGINNING.source}${SAME_BLOCK.source})` +
      /\*{1,3}(?![^\s\p{P}]|\p{Ps}|\p{P}*\*)/u.source,
    'u',
  ),
  // "[__] yes" and "(*) required".
  /(?<=\p{Ps})[*_~]+(?=\p{Pe})/u,
]);
