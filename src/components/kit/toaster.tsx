'use client';

import { CircleAlert, CircleCheck, Info, LoaderCircle, TriangleAlert } from 'lucide-react';
import { Toaster as Sonner } from 'sonner';

/**
 * Where `toast(...)` of sonner appears; it stands once, in the root layout. One writes at the end of pages and windows, so
 * it appears below their title.
 */
export function Toaster() {
  // With `unstyled`, sonner leaves out its own look for a toast, so layout, padding, colours and
  // shadow all come from `classNames`; a part without a class there would stand bare. `--width` is
  // the variable in which sonner gives the width of its toasts. On narrow screens `mobileOffset`
  // takes the place of `offset`, and also keeps 24 pixels free at both sides. The icons are hidden
  // from screen readers, since the text already says what happened.
  return (
    <Sonner
      position="top-center"
      offset={{ top: 52 }}
      mobileOffset={{ top: 60, left: 24, right: 24 }}
      gap={8}
      style={{ fontFamily: 'inherit' }}
      icons={{
        success: <CircleCheck aria-hidden="true" className="size-4 text-success" />,
        error: <CircleAlert aria-hidden="true" className="size-4 text-danger" />,
        warning: <TriangleAlert aria-hidden="true" className="size-4 text-warning" />,
        info: <Info aria-hidden="true" className="size-4 text-muted-foreground" />,
        loading: <LoaderCircle aria-hidden="true" className="size-4 animate-spin text-muted-foreground" />,
      }}
      toastOptions={{
        unstyled: true,
        classNames: {
          toast:
            'flex w-(--width) items-start gap-2.5 rounded-lg bg-popover px-3.5 py-3 text-popover-foreground text-sm shadow-lg',
          icon: 'mt-0.5 shrink-0',
          content: 'min-w-0 flex-1',
          description: 'mt-0.5 text-muted-foreground',
          actionButton:
            'bm-focus -my-0.5 h-6 shrink-0 rounded-sm bg-secondary px-2 font-medium text-xs hover:bg-secondary/80',
          cancelButton:
            'bm-focus -my-0.5 h-6 shrink-0 rounded-sm px-2 text-muted-foreground text-xs hover:bg-accent',
        },
      }}
    />
  );
}
