'use client';

import { X } from 'lucide-react';
import { Dialog as Primitive, Slot } from 'radix-ui';
import type { ComponentProps } from 'react';
import { cn } from './cn';
import { inFront, keepShortcuts } from './front-dialog';

/**
 * Whether it is open is either held by Radix or steered by the caller through `open` and
 * `onOpenChange`.
 */
export function Dialog(props: ComponentProps<typeof Primitive.Root>) {
  return <Primitive.Root data-slot="dialog" {...props} />;
}

export function DialogTrigger(props: ComponentProps<typeof Primitive.Trigger>) {
  return <Primitive.Trigger data-slot="dialog-trigger" {...props} />;
}

export function DialogClose(props: ComponentProps<typeof Primitive.Close>) {
  return <Primitive.Close data-slot="dialog-close" {...props} />;
}

/** Spread over `DialogContent`, the dialog takes the theme of the page instead of its own dark one. */
export const LIGHT_DIALOG = { 'data-theme': undefined } as const;

/**
 * `rest` is spread after the defaults, which is how `LIGHT_DIALOG` works: its undefined
 * `data-theme` removes the dark one. By the same order a caller's own `onKeyDown` or `ref` takes
 * the place of `keepShortcuts` or `inFront` and doesn't run beside it.
 */
export function DialogContent({
  className,
  children,
  showCloseButton = true,
  ...rest
}: ComponentProps<typeof Primitive.Content> & { showCloseButton?: boolean; 'data-theme'?: string }) {
  // The layer that centres the dialog covers the whole window, so it lets the mouse through to the
  // overlay, and the content takes it back for itself. The content's greatest height leaves out
  // 2rem, the layer's padding of 1rem above and below. `Slottable` keeps `asChild` usable although
  // the close button stands beside the children.
  return (
    <Primitive.Portal>
      <Primitive.Overlay className="overlay-motion fixed inset-0 z-50 bg-black/40 backdrop-blur-[4px]" />
      <div className="pointer-events-none fixed inset-0 z-50 grid place-items-center overflow-y-auto p-4">
        <Primitive.Content
          ref={inFront}
          onKeyDown={keepShortcuts}
          data-slot="dialog-content"
          data-theme="dark"
          className={cn(
            'dialog-motion pointer-events-auto relative grid max-h-[calc(100dvh-2rem)] w-full max-w-[calc(100vw-2rem)] gap-4 overflow-y-auto rounded-3xl border border-border bg-surface p-6 text-foreground shadow-lg outline-none sm:w-[32rem] sm:max-w-[90dvw]',
            className,
          )}
          {...rest}
        >
          <Slot.Slottable>{children}</Slot.Slottable>
          {showCloseButton ? (
            <Primitive.Close className="absolute top-4 right-4 rounded-sm p-1 text-muted-foreground outline-none hover:bg-accent hover:text-foreground focus-visible:ring-2 focus-visible:ring-brimlet-primary">
              <X aria-hidden="true" className="size-4" />
              <span className="sr-only">Close</span>
            </Primitive.Close>
          ) : null}
        </Primitive.Content>
      </div>
    </Primitive.Portal>
  );
}

export function DialogHeader({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="dialog-header"
      className={cn('flex flex-col gap-1.5 text-center sm:text-left', className)}
      {...rest}
    />
  );
}

/**
 * Write the main button last: with Cancel before Save, Save stands on top in a narrow window and
 * at the right in a wider one.
 */
export function DialogFooter({ className, ...rest }: ComponentProps<'div'>) {
  return (
    <div
      data-slot="dialog-footer"
      className={cn('flex flex-col-reverse gap-2 sm:flex-row sm:justify-end', className)}
      {...rest}
    />
  );
}

/**
 * Radix names the dialog by this for screen readers, so each dialog needs one, even if it is
 * hidden from sight.
 */
export function DialogTitle({ className, ...rest }: ComponentProps<typeof Primitive.Title>) {
  return (
    <Primitive.Title data-slot="dialog-title" className={cn('font-semibold text-lg', className)} {...rest} />
  );
}

/**
 * Radix ties this to the dialog as its description, which a plain paragraph wouldn't be.
 */
export function DialogDescription({ className, ...rest }: ComponentProps<typeof Primitive.Description>) {
  return (
    <Primitive.Description
      data-slot="dialog-description"
      className={cn('text-muted-foreground text-sm', className)}
      {...rest}
    />
  );
}
