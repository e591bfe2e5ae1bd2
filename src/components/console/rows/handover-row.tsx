/*
 * Shows one delivered item as a row with its title, the time since delivery and up to two targets.
 * Whether the item has a preview decides what a press on the words does, while the arrow at the
 * end opens the item in either case. Both handlers are called without the item, so the caller has
 * to bind them to it.
 */
import { ArrowUpRight, CircleCheck, Eye } from 'lucide-react';
import type { HandoverItem } from '@/common/daemon/console';
import { hudElapsed } from '@/src/components/console/guidance.pure';
import { IconButton } from '@/src/components/kit';
import { ROW_BUTTON, RowFrame, type Variant } from './marks';

/** Finished work, with a look at it where there is one. */
export function HandoverRow({
  item,
  now,
  onPreview,
  onOpen,
  variant = 'deck',
}: {
  item: HandoverItem;
  /**
   * The row has no clock of its own: the elapsed time moves on only when the caller renders it
   * with a newer value.
   */
  now: number;
  onPreview: () => void;
  onOpen: () => void;
  variant?: Variant;
}) {
  // An empty address counts as no preview, just like a missing one. With a preview, the words and
  // the eye both call onPreview; without one, the eye is gone and the words call onOpen, the same
  // as the arrow.
  const preview = Boolean(item.previewUrl);
  return (
    <RowFrame
      variant={variant}
      icon={<CircleCheck aria-hidden="true" className="size-4.5 text-success" />}
      trailing={
        <>
          {preview ? (
            <IconButton
              size="xs"
              label={`Preview ${item.title}`}
              title="Look at it without leaving the deck"
              onClick={onPreview}
            >
              <Eye />
            </IconButton>
          ) : null}
          <IconButton
            size="xs"
            label={`Open ${item.title} in Brimlet`}
            title="Open in Brimlet"
            onClick={onOpen}
          >
            <ArrowUpRight />
          </IconButton>
        </>
      }
    >
      <button
        type="button"
        title={`${preview ? 'Preview' : 'Open'} ${item.title}`}
        onClick={preview ? onPreview : onOpen}
        className={ROW_BUTTON}
      >
        <span className="flex items-center gap-2 font-medium">
          <span className="truncate">{item.title}</span>
          <span className="ml-auto shrink-0 font-normal text-faint text-xs tabular-nums">
            {hudElapsed(item.deliveredAt, now)}
          </span>
        </span>
        {item.targets.length ? (
          <span className="block truncate text-muted-foreground text-xs">
            {item.targets.slice(0, 2).join(' · ')}
          </span>
        ) : null}
      </button>
    </RowFrame>
  );
}
