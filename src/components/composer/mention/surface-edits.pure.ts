import { textPieces } from '@/common/mentions/mention-tokens.pure';

/** What an edit does to the text. A mention goes as a whole or not at all. */
export interface TextState {
  text: string;
  caret: number;
}

export type Deletion = { unit: 'character' | 'word' | 'line'; backward: boolean };

const DELETIONS: Readonly<Record<string, Deletion>> = {
  deleteContentBackward: { unit: 'character', backward: true },
  deleteContentForward: { unit: 'character', backward: false },
  deleteWordBackward: { unit: 'word', backward: true },
  deleteWordForward: { unit: 'word', backward: false },
  deleteSoftLineBackward: { unit: 'line', backward: true },
  deleteSoftLineForward: { unit: 'line', backward: false },
  deleteHardLineBackward: { unit: 'line', backward: true },
  deleteHardLineForward: { unit: 'line', backward: false },
};

/** What an input type deletes at a caret; `undefined` for one that deletes a selection, or nothing. */
export const deletionOf = (inputType: string): Deletion | undefined => DELETIONS[inputType];

export const replaceRange = (text: string, from: number, to: number, inserted: string): TextState => ({
  text: text.slice(0, from) + inserted + text.slice(to),
  caret: from + inserted.length,
});

/** The stretch that a deletion takes at a caret. */
export function deletedRange(text: string, caret: number, { unit, backward }: Deletion): [number, number] {
  const side = backward ? text.slice(0, caret) : text.slice(caret);
  const pieces = textPieces(side);
  const next = backward ? pieces.at(-1) : pieces[0];
  if (!next) return [caret, caret];
  const length = next.mention ? next.text.length : stretch(next.text, unit, backward);
  return backward ? [caret - length, caret] : [caret, caret + length];
}

function stretch(text: string, unit: Deletion['unit'], backward: boolean): number {
  if (unit === 'character') {
    const characters = [...new Intl.Segmenter().segment(text)];
    return (backward ? characters.at(-1) : characters[0])!.segment.length;
  }
  let length: number;
  if (unit === 'word')
    length = backward
      ? lastWord(text)
      : (/^\s*(?:[\p{L}\p{N}_]+|[^\p{L}\p{N}_\s]+)?/u.exec(text)?.[0].length ?? 0);
  else length = backward ? text.length - text.lastIndexOf('\n') - 1 : (/^[^\n]*/.exec(text)?.[0].length ?? 0);
  // At the end of a line, that end itself goes.
  return length || 1;
}

const KINDS = [/\s/, /[\p{L}\p{N}_]/u, /./su];
const kindOf = (character: string) => KINDS.findIndex((kind) => kind.test(character));

/** Read from its end: a pattern would begin anew at each character of a long text. */
function lastWord(text: string): number {
  const written = text.trimEnd();
  const characters = [...written].reverse();
  const kind = kindOf(characters[0] ?? '');
  const end = characters.findIndex((character) => kindOf(character) !== kind);
  const word = end < 0 ? characters : characters.slice(0, end);
  return text.length - written.length + word.join('').length;
}

const MOST_STEPS = 200;
const SAME_MS = 700;

/** What was written before, to go back to. Typing without a pause is one step. */
export class TypingHistory {
  private past: TextState[] = [];
  private future: TextState[] = [];
  private lastAt = 0;

  /** To be told of the state that an edit replaces. */
  remember(before: TextState, typing: boolean, now = Date.now()): void {
    this.future = [];
    const goesOn = typing && now - this.lastAt < SAME_MS && this.past.length > 0;
    this.lastAt = typing ? now : 0;
    if (goesOn) return;
    this.past.push(before);
    if (this.past.length > MOST_STEPS) this.past.shift();
  }

  step(current: TextState, direction: 'undo' | 'redo'): TextState | undefined {
    const [from, to] = direction === 'undo' ? [this.past, this.future] : [this.future, this.past];
    const state = from.pop();
    if (state) to.push(current);
    this.lastAt = 0;
    return state;
  }
}
