/*
 * Draws one row of choices for the anchor and one for the size, and keeps no state. The options
 * follow the order of the shared lists, with labels looked up by value. A choice reports only its
 * own field, as in { size: next }, so whoever handles it must leave the other as it is. The marked
 * option follows the props, so it moves once the new layout is passed back.
 */
import { DECK_ANCHORS, DECK_SIZES, type DeckLayout } from '@/common/channels/shell';
import { ANCHOR_LABEL, SIZE_LABEL } from '@/src/components/console/guidance.pure';
import { SegmentedChoice } from '@/src/components/kit';

/** Where the floating window stands, and how much of the screen it takes. */
export function DeckLayoutControls({
  anchor,
  size,
  onChange,
}: DeckLayout & { onChange: (choice: Partial<DeckLayout>) => void }) {
  return (
    <section aria-label="Floating window" className="space-y-2">
      <h3 className="font-medium">Floating window</h3>
      <div className="flex items-center gap-3">
        <p className="w-12 text-faint text-xs">Position</p>
        <SegmentedChoice
          size="sm"
          label="Position"
          value={anchor}
          onChange={(next) => onChange({ anchor: next })}
          options={DECK_ANCHORS.map((value) => ({ value, label: ANCHOR_LABEL[value] }))}
        />
      </div>
      <div className="flex items-center gap-3">
        <p className="w-12 text-faint text-xs">Size</p>
        <SegmentedChoice
          size="sm"
          label="Size"
          value={size}
          onChange={(next) => onChange({ size: next })}
          options={DECK_SIZES.map((value) => ({ value, label: SIZE_LABEL[value] }))}
        />
      </div>
    </section>
  );
}
