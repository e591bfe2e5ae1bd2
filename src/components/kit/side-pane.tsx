import type { CSSProperties, ReactNode } from 'react';
import { cn } from './cn';
import { splitterProps } from './splitter';
import type { useResizablePane } from './use-resizable-pane';

type Pane = Pick<ReturnType<typeof useResizablePane>, 'width' | 'onPointerDown' | 'resizeBy'>;

/** What lies at the right of a page's main part, as wide as its left edge is dragged, or moved by keyboard. */
export function SidePane({
  label,
  pane,
  stacks = false,
  children,
}: {
  label: string;
  pane: Pane;
  /** In a narrow window it lies below, in a container that is a column there. */
  stacks?: boolean;
  children: ReactNode;
}) {
  return (
    <aside
      aria-label={label}
      className={cn(
        'relative w-(--pane) shrink-0 border-l bg-background',
        stacks && 'max-[1000px]:h-[45%] max-[1000px]:w-full max-[1000px]:border-t max-[1000px]:border-l-0',
      )}
      style={{ '--pane': `${pane.width}px` } as CSSProperties}
    >
      <PaneEdge pane={pane} className={stacks ? 'max-[1000px]:hidden' : undefined} />
      {children}
    </aside>
  );
}

/** The left edge of a pane, which stands in it. */
export function PaneEdge({
  pane: { width, onPointerDown, resizeBy },
  className,
}: {
  pane: Pane;
  className?: string;
}) {
  return (
    <div
      {...splitterProps('col', 'Width of this side', width, (by) => resizeBy(-by))}
      onPointerDown={onPointerDown}
      className={cn(
        '-left-1 absolute inset-y-0 z-10 w-2 cursor-col-resize outline-none hover:bg-primary/15 focus-visible:bg-primary',
        className,
      )}
    />
  );
}
