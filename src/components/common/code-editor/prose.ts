import { type Extension, RangeSetBuilder } from '@codemirror/state';
import { type Command, Decoration, Direction, EditorView, keymap } from '@codemirror/view';

const OWN_DIRECTION = Decoration.line({
  attributes: { dir: 'auto', style: 'text-align: start; padding-inline: 6px' },
});

/**
 * Leads to the end of a line that runs from the right. Where it ends in a number or a Latin word, the editor's own key stops
 * on that one's other side.
 */
const toEnd =
  ({ forward = false, selects = false }): Command =>
  (view) => {
    const { doc, selection } = view.state;
    const { anchor, head } = selection.main;
    if (selection.ranges.length > 1 || view.textDirectionAt(head) !== Direction.RTL) return false;
    const line = doc.lineAt(head);
    const text = line.from + line.text.search(/\S|$/);
    // As in other lines, Home leads to the text first and then before its indent.
    const start = head === text ? line.from : text;
    const end = forward ? line.to : start;
    const [here, there] = [head, end].map((place) => view.coordsAtPos(place)?.top ?? Number.NaN);
    // In another row of a long line the key leads to that row's end.
    if (!(Math.abs(here! - there!) < view.defaultLineHeight / 2)) return false;
    view.dispatch({ selection: { anchor: selects ? anchor : end, head: end }, scrollIntoView: true });
    return true;
  };

/** Where people write to people, each line runs as its own letters do. Code runs from the left. */
export const PROSE: Extension = [
  keymap.of([
    { key: 'Home', run: toEnd({}), shift: toEnd({ selects: true }) },
    { key: 'End', run: toEnd({ forward: true }), shift: toEnd({ forward: true, selects: true }) },
  ]),
  EditorView.perLineTextDirection.of(true),
  EditorView.decorations.of(({ state, visibleRanges }) => {
    const lines = new RangeSetBuilder<Decoration>();
    for (const { from, to } of visibleRanges) {
      for (let line = state.doc.lineAt(from); ; line = state.doc.line(line.number + 1)) {
        lines.add(line.from, line.from, OWN_DIRECTION);
        if (line.to >= to) break;
      }
    }
    return lines.finish();
  }),
];
