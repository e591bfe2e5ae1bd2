'use client';

import { ChevronLeft, ChevronRight } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { previewKindOf } from '@/common/files/preview-kind.pure';
import { cn, IconButton } from '@/src/components/kit';
import { ArtifactItem, type TaskFile } from './artifact-item';

/**
 * Up to ten items get a dot each. From eleven on a count such as "3 / 11" takes their place, even
 * when showIndicators is off.
 */
const MOST_DOTS = 10;

/** What a task made, as cards: its pictures in a strip, everything else below. */
export function ArtifactPreviewGrid({
  artifacts,
  className,
}: {
  artifacts: readonly TaskFile[];
  className?: string;
}) {
  // The same test fills the strip and, turned around, the grid, so an artifact lands in one of the
  // two and keeps its place in the order.
  const isPicture = (artifact: TaskFile) => previewKindOf(artifact) === 'image';
  const card = (artifact: TaskFile) => <ArtifactItem key={artifact.id} artifact={artifact} viewMode="grid" />;
  const others = artifacts.filter((artifact) => !isPicture(artifact));
  return (
    <div className={cn('space-y-3', className)}>
      <ArtifactCarousel items={artifacts.filter(isPicture).map(card)} />
      {others.length > 0 ? (
        <div className="grid grid-cols-[repeat(auto-fill,minmax(13rem,1fr))] gap-3">{others.map(card)}</div>
      ) : null}
    </div>
  );
}

/** A row to leaf through. */
export function ArtifactCarousel({
  items,
  itemWidth = 256,
  gap = 12,
  showIndicators = true,
  className,
}: {
  items: readonly ReactNode[];
  /**
   * In pixels, like gap. Both set the layout and the distance that go scrolls, so a slot's width
   * must not be changed by styles alone.
   */
  itemWidth?: number;
  gap?: number;
  showIndicators?: boolean;
  className?: string;
}) {
  const row = useRef<HTMLDivElement>(null);
  const [current, setCurrent] = useState(0);
  // False until the first measurement, so the arrows and dots are there at first and leave once
  // everything turns out to fit.
  const [fits, setFits] = useState(false);
  const { length } = items;
  // biome-ignore lint/correctness/useExhaustiveDependencies: measured anew when there are more
  useEffect(() => {
    // There is no row to measure with fewer than two items. The effect runs again when the number
    // changes, so it finds the row once a second item arrives.
    const element = row.current;
    if (!element) return;
    // The observer reports once when it starts and then when the row's own box changes size. More
    // items widen only the content inside, which is why length has to restart it.
    const observer = new ResizeObserver(() => setFits(element.scrollWidth <= element.clientWidth));
    observer.observe(element);
    return () => observer.disconnect();
  }, [length]);
  // The early returns stand below the hooks, which have to run in every render however many items
  // there are.
  if (items.length === 0) return null;
  if (items.length === 1) return <div style={{ width: itemWidth }}>{items[0]}</div>;

  const last = items.length - 1;
  const go = (to: number) => {
    // Keeps the target between the first and the last item, so a step too far stays at the end.
    const index = Math.min(Math.max(to, 0), last);
    setCurrent(index);
    // A slot takes up its width and one gap: with the defaults, index 3 begins at 3 × (256 + 12) =
    // 804 pixels. Near the end the browser stops as soon as the row can't scroll further.
    row.current?.scrollTo({ left: index * (itemWidth + gap), behavior: 'smooth' });
  };
  return (
    <div className={cn('relative', className)}>
      <div
        ref={row}
        className="flex snap-x snap-mandatory overflow-x-auto [scrollbar-width:none]"
        style={{ gap }}
      >
        {items.map((item, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a slot holds whatever stands there
          <div key={index} className="shrink-0 snap-start" style={{ width: itemWidth }}>
            {item}
          </div>
        ))}
      </div>
      {current > 0 && !fits ? <Leaf label="Previous" side="left-1" onClick={() => go(current - 1)} /> : null}
      {current < last && !fits ? <Leaf label="Next" side="right-1" onClick={() => go(current + 1)} /> : null}
      {fits ? null : items.length > MOST_DOTS ? (
        <p className="mt-2 text-center text-muted-foreground text-xs tabular-nums">
          {current + 1} / {items.length}
        </p>
      ) : showIndicators ? (
        <div className="mt-2 flex justify-center gap-1">
          {items.map((_, index) => (
            <button
              // biome-ignore lint/suspicious/noArrayIndexKey: dots stand for places
              key={index}
              type="button"
              aria-label={`Show ${index + 1} of ${items.length}`}
              aria-current={index === current || undefined}
              onClick={() => go(index)}
              className={cn(
                'bm-focus h-1.5 rounded-full bg-faint/50 transition-[width]',
                index === current ? 'w-4 bg-foreground' : 'w-1.5',
              )}
            />
          ))}
        </div>
      ) : null}
    </div>
  );
}

/**
 * The label also picks the arrow: "Next" points right, and any other text points left.
 */
const Leaf = ({ label, side, onClick }: { label: string; side: string; onClick: () => void }) => (
  <IconButton
    variant="outline"
    size="sm"
    label={label}
    onClick={onClick}
    className={cn('absolute top-1/2 -translate-y-1/2 rounded-full bg-raised shadow-sm', side)}
  >
    {label === 'Next' ? <ChevronRight aria-hidden="true" /> : <ChevronLeft aria-hidden="true" />}
  </IconButton>
);
