'use client';

import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { type FormEvent, type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import { Button } from './button';
import { cn } from './cn';
import { inFront, keepShortcuts } from './front-dialog';
import { offerFocus } from './stray-clicks';
import { useKeptText } from './use-kept-text';
import { useReturnFocus } from './use-return-focus';

const WIDTH = { narrow: 'max-w-[26rem]', normal: 'max-w-[34rem]', wide: 'max-w-[56rem]' };

const TEXT_FIELD = 'textarea, input:not([type]), input[type="text"], input[type="search"]';
/** Marks the button that has the focus at first in a dialog without a field. */
const FIRST = '[data-first]';

/** What is only sought is no loss. */
const isText = (field: EventTarget): field is HTMLInputElement | HTMLTextAreaElement =>
  field instanceof HTMLTextAreaElement ||
  (field instanceof HTMLInputElement && !['search', 'checkbox', 'radio'].includes(field.type));

/** Whether the fields of a dialog hold text that somebody typed there. */
function useTypedText() {
  const fields = useRef(new Set<HTMLInputElement | HTMLTextAreaElement>());
  const [typed, setTyped] = useState(false);
  const look = () =>
    setTyped([...fields.current].some(({ isConnected, value }) => isConnected && value !== ''));
  // Fields go away once they are saved.
  useEffect(look);
  const onChange = ({ target, currentTarget }: FormEvent<HTMLElement>) => {
    // For React, a dialog that opens above this one is inside it.
    if (!isText(target) || !currentTarget.contains(target)) return;
    fields.current.add(target);
    look();
  };
  return { typed, onChange };
}

/**
 * The ordinary dialog of a page, in the page's own theme: title and close button above, content that
 * scrolls, actions below. Render it while it is wanted; it asks to be taken away through `onClose`.
 */
export function Modal({
  title,
  about,
  beside,
  back,
  description,
  onClose,
  onCancel,
  width = 'normal',
  action,
  footer,
  busy = false,
  filled = false,
  keeps = false,
  lasts = false,
  forgets = false,
  className,
  children,
}: {
  title: ReactNode;
  /** The id of what it is about, where its words may be those of another: what is typed is kept for the one alone. */
  about?: string;
  /** A control on the line of the title, which isn't part of the dialog's name. */
  beside?: ReactNode;
  /** The button that leads to the step before. It is no part of the dialog's name. */
  back?: ReactNode;
  description?: ReactNode;
  onClose: () => void;
  /** Empties what outlasts the dialog: only closing it keeps that, and not “Cancel”. */
  onCancel?: () => void;
  width?: keyof typeof WIDTH;
  /** The button that does it, at the lower right. One that cancels stands before it. */
  action?: ReactNode;
  /** All that stands there, for a dialog that offers something else; the button to press stands last. */
  footer?: ReactNode;
  /** While something is being saved, neither Escape nor a click outside closes it. */
  busy?: boolean;
  /** Something was chosen in it, or typed in a part that is gone. What stands in its fields is known here. */
  filled?: boolean;
  /** What is typed in it is kept while it is typed: a click outside closes it nonetheless. */
  keeps?: boolean;
  /** What is entered in it is there again when the application is: whoever ends that isn't asked. */
  lasts?: boolean;
  /** What is typed in it is asked for anew each time, or kept by whoever shows it, with all that isn't text. */
  forgets?: boolean;
  className?: string;
  children?: ReactNode;
}) {
  const returnFocus = useReturnFocus();
  const { typed, onChange } = useTypedText();
  const text = useKeptText();
  const shown = useCallback(
    (dialog: HTMLElement | null) => {
      const ends = [inFront(dialog), text.watch(dialog)];
      return () => {
        for (const end of ends) end?.();
      };
    },
    [text],
  );
  const holds = filled || typed;
  useUnsaved('typed', holds && !lasts);
  const cancel = () => {
    onCancel?.();
    onClose();
  };
  const leave = () => {
    if (busy) return;
    // Escape is also pressed to leave a menu, or the way in which a screen reader types.
    if (!keeps && !lasts && !forgets) text.keep();
    onClose();
  };
  return (
    <Primitive.Root open onOpenChange={(open) => !open && leave()}>
      <Primitive.Portal>
        <Primitive.Overlay className="overlay-motion fixed inset-0 z-50 bg-black/30 backdrop-blur-[3px]" />
        <div className="pointer-events-none fixed inset-0 z-50 grid place-items-center p-6">
          <Primitive.Content
            ref={shown}
            data-about={about}
            className={cn(
              'dialog-motion pointer-events-auto flex max-h-full w-full flex-col overflow-hidden rounded-xl bg-raised shadow-lg outline-none',
              WIDTH[width],
              className,
            )}
            {...(description ? {} : { 'aria-describedby': undefined })}
            // Not called when a field has the focus already. A menu that is just closing takes it back from there.
            onOpenAutoFocus={(event) => {
              event.preventDefault();
              const dialog = event.currentTarget as HTMLElement;
              const field = dialog.querySelector<HTMLElement>(TEXT_FIELD);
              if (field) field.focus();
              // A question is read before it is answered, also by those who press a key twice.
              else offerFocus(dialog.querySelector<HTMLElement>(FIRST) ?? dialog);
            }}
            onCloseAutoFocus={returnFocus}
            // A stray click doesn't throw away what was written.
            onPointerDownOutside={(event) => holds && !keeps && event.preventDefault()}
            onChange={onChange}
            onKeyDown={keepShortcuts}
            // React also tells the form that the dialog was opened from, which would send itself.
            onSubmit={(event) => event.stopPropagation()}
          >
            <header className="flex items-start gap-4 px-5 pt-4 pb-3">
              {back ? <div className="-mr-2.5 -ml-1 pt-0.5">{back}</div> : null}
              <div className="min-w-0 flex-1 pt-0.5">
                <Primitive.Title className="font-semibold text-lg [overflow-wrap:anywhere]">
                  {title}
                </Primitive.Title>
                {description ? (
                  <Primitive.Description className="mt-1 text-muted-foreground text-sm">
                    {description}
                  </Primitive.Description>
                ) : null}
              </div>
              {beside}
              <Primitive.Close
                disabled={busy}
                aria-label="Close"
                className="-mr-1.5 bm-focus grid size-7 shrink-0 place-items-center rounded-md text-muted-foreground hover:bg-accent hover:text-foreground disabled:opacity-40"
              >
                <X aria-hidden="true" className="size-4" />
              </Primitive.Close>
            </header>
            <div className="min-h-0 flex-1 overflow-y-auto px-5 pt-1 pb-5 empty:pt-0 empty:pb-2">
              {children}
            </div>
            {action || footer ? (
              <footer className="flex items-center justify-end gap-2 border-t bg-surface px-5 py-3">
                {action ? (
                  <Button size="sm" variant="ghost" disabled={busy} onClick={cancel}>
                    Cancel
                  </Button>
                ) : null}
                {action ?? footer}
              </footer>
            ) : null}
          </Primitive.Content>
        </div>
      </Primitive.Portal>
    </Primitive.Root>
  );
}
