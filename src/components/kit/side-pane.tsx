import type { CSSProperties, ReactNode } from 'react';
import { cn } from './cn';
import type { useResizablePane } from './use-resizable-pane';

/** What lies at the right of a page's main part, as wide as its left edge is dragged. */
export function SidePane({
  label,
  pane: { width, onPointerDown },
  stacks = false,
  children,
}: {
  label: string;
  pane: Pick<ReturnType<typeof useResizablePane>, 'width' | 'onPointerDown'>;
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
      style={{ '--pane': `${width}px` } as CSSProperties}
    >
      <div
        aria-hidden="true"
        onPointerDown={onPointerDown}
        className={cn(
          '-left-1 absolute inset-y-0 z-10 w-2 cursor-col-resize hover:bg-primary/15',
          stacks && 'max-[1000px]:hidden',
        )}
      />
      {children}
    </aside>
  );
}
