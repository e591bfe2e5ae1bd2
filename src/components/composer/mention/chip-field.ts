import {
  clearHighlights,
  drawSurface,
  goTo,
  highlightView,
  type MentionChipSpot,
  rangeIn,
  readSurface,
  select,
  selectionIn,
} from './chip-surface';
import { deletedRange, deletionOf, replaceRange, type TextState, TypingHistory } from './surface-edits.pure';

/** Edits that make one step together: letters, and taking text from one place to another. */
const FLOWING = new Set(['insertText', 'deleteByDrag', 'insertFromDrop']);

/**
 * Two elements that are one text field. A hidden text area holds the text and is what the page knows; a surface shows it, with
 * mentions as chips. Every edit goes to the text first and comes back as a drawing.
 */
export class ChipField {
  surface: HTMLElement | null = null;
  /** Letters are being put together, of which the browser alone knows what they will be. */
  isComposing = false;
  private area: HTMLTextAreaElement | null = null;
  private history = new TypingHistory();
  /** The text as this field knows it, to tell what the page changed by itself. */
  private known: TextState;

  constructor(text: string) {
    this.known = { text, caret: text.length };
  }

  /** What the page does to the text area, the surface does with it. */
  connect(area: HTMLTextAreaElement | null): void {
    this.area = area;
    if (!area) return;
    area.focus = () => this.surface?.focus();
    area.setSelectionRange = (from, to, direction) => {
      setSelection(area, from, to, direction);
      if (this.surface && document.activeElement === this.surface) goTo(this.surface, from ?? 0, to ?? 0);
    };
  }

  /** The text, and where the caret was last. */
  state(): TextState {
    return { text: this.area?.value ?? '', caret: this.area?.selectionStart ?? 0 };
  }

  /** The text, and the stretch of it that is selected; null while the selection lies elsewhere. */
  selected(): { text: string; range: [from: number, to: number] } | null {
    const range = this.surface && selectionIn(this.surface);
    return range && this.area ? { text: this.area.value, range } : null;
  }

  /** Whoever comes back goes on where they left off, and not at the start of the text. */
  selectAgain(): void {
    if (this.surface && this.area) select(this.surface, this.area.selectionStart, this.area.selectionEnd);
  }

  edit(next: TextState, typing = false): void {
    if (!this.area) return;
    this.history.remember(this.state(), typing);
    this.write(next);
  }

  step(direction: 'undo' | 'redo'): void {
    const state = this.history.step(this.state(), direction);
    if (state) this.write(state);
  }

  /** Takes over what was put together. */
  endComposing(): void {
    this.isComposing = false;
    if (this.surface)
      this.edit({ text: readSurface(this.surface), caret: selectionIn(this.surface)?.[1] ?? 0 });
  }

  /** Draws the text that the page holds now; answers the chips in it, unless it has to wait. */
  draw(text: string): MentionChipSpot[] | undefined {
    const { surface, area } = this;
    if (!surface || !area || this.isComposing) return undefined;
    if (text !== this.known.text) {
      // A mention that was picked can be taken back; what was sent is gone from here.
      if (text === '') this.history = new TypingHistory();
      else this.history.remember(this.known, false);
      this.known = { text, caret: area.selectionStart };
    }
    const changed = readSurface(surface) !== text;
    const chips = drawSurface(surface, text);
    if (changed && document.activeElement === surface) goTo(surface, area.selectionStart);
    return chips;
  }

  /** Follows what is done in the surface, until the answer is called. */
  listen(): () => void {
    const { surface } = this;
    if (!surface) return () => {};
    const done = new AbortController();
    const { signal } = done;
    const onInput = (event: InputEvent) => {
      if (!this.area || event.isComposing) return;
      event.preventDefault();
      const { text } = this.state();
      const next = textAfter(event, surface, text);
      if (next && next.text !== text) this.edit(next, FLOWING.has(event.inputType));
    };
    // The page knows from the caret where the next mention goes.
    const onSelection = () => {
      const range = this.isComposing ? null : selectionIn(surface);
      if (range && this.area) setSelection(this.area, ...range);
    };
    const onView = ({ target }: Event) => {
      if (target === window || (target as Node).contains(surface)) highlightView(surface);
    };
    surface.addEventListener('beforeinput', onInput, { signal });
    document.addEventListener('selectionchange', onSelection, { signal });
    // Whatever scrolls around the field brings other lines into view, too.
    window.addEventListener('scroll', onView, { capture: true, passive: true, signal });
    window.addEventListener('resize', onView, { signal });
    return () => {
      done.abort();
      clearHighlights(surface);
    };
  }

  /** Hands a new text to the page as a text area's change. */
  private write(next: TextState): void {
    const { area } = this;
    if (!area) return;
    this.known = next;
    setNativeValue(area, next.text);
    area.setSelectionRange(next.caret, next.caret);
    area.dispatchEvent(new Event('input', { bubbles: true }));
  }
}

/** Without what the field does with it. */
const setSelection = (
  area: HTMLTextAreaElement,
  ...range: Parameters<HTMLTextAreaElement['setSelectionRange']>
) => HTMLTextAreaElement.prototype.setSelectionRange.apply(area, range);

/** React hears of a change only when the value comes past its own setter. */
function setNativeValue(area: HTMLTextAreaElement, text: string): void {
  Object.getOwnPropertyDescriptor(HTMLTextAreaElement.prototype, 'value')?.set?.call(area, text);
}

/** What an edit makes of the text; nothing for one that isn't for plain text, such as bold letters. */
function textAfter(event: InputEvent, surface: HTMLElement, text: string): TextState | null {
  const { inputType } = event;
  const [target] = event.getTargetRanges?.() ?? [];
  const selected = selectionIn(surface) ?? [text.length, text.length];
  if (inputType.startsWith('delete')) {
    const deletion = deletionOf(inputType);
    const isCaret = selected[0] === selected[1];
    const range = isCaret && deletion ? deletedRange(text, selected[0], deletion) : selected;
    return replaceRange(text, ...range, '');
  }
  if (!inputType.startsWith('insert')) return null;
  const breaks = inputType === 'insertParagraph' || inputType === 'insertLineBreak';
  const inserted = breaks ? '\n' : (event.data ?? event.dataTransfer?.getData('text/plain') ?? '');
  const range = inputType === 'insertReplacementText' && target ? rangeIn(surface, target) : selected;
  return replaceRange(text, ...range, inserted);
}
