'use client';

import { type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import { createPortal } from 'react-dom';
import { cn } from './cn';
import { inFront, keepShortcuts } from './front-dialog';

const FOCUSABLE = [
  'a[href]',
  'button:not(:disabled)',
  'textarea:not(:disabled)',
  'input:not(:disabled)',
  'select:not(:disabled)',
  '[tabindex]:not([tabindex="-1"])',
].join(',');

/** A full-height panel against one edge of the window, or of an element; what is behind it waits. */
export function OverlayDrawer({
  open,
  onClose,
  label,
  side = 'right',
  width = 320,
  within,
  className,
  children,
}: {
  open: boolean;
  onClose: () => void;
  label: string;
  side?: 'right' | 'left';
  width?: number | string;
  /** For a window that isn't all page: the element to stay in. It has a position of its own. */
  within?: HTMLElement | null;
  className?: string;
  children?: ReactNode;
}) {
  const panel = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);

  useEffect(() => {
    if (!open) return;
    const leaveFront = inFront(panel.current);
    const before = document.activeElement;
    panel.current?.focus();
    const onKey = (event: KeyboardEvent) => {
      // A menu, a list or a dialog that was opened from here lies in front, and has taken the key for itself.
      if (event.defaultPrevented || event.isComposing) return;
      if (event.key === 'Escape') {
        event.preventDefault();
        event.stopPropagation();
        close();
      } else if (event.key === 'Tab' && panel.current) {
        keepFocusInside(event, panel.current);
      }
    };
    document.addEventListener('keydown', onKey);
    return () => {
      leaveFront?.();
      document.removeEventListener('keydown', onKey);
      if (before instanceof HTMLElement) before.focus();
    };
  }, [open]);

  if (!open) return null;
  return createPortal(
    <div className={cn('inset-0 z-50', within ? 'absolute' : 'fixed')}>
      {/* Escape does for the keyboard what a press beside the panel does for the mouse. */}
      <div
        aria-hidden="true"
        className="overlay-motion absolute inset-0 bg-black/20"
        data-state="open"
        onClick={onClose}
      />
      <div
        ref={panel}
        role="dialog"
        aria-modal="true"
        aria-label={label}
        tabIndex={-1}
        onKeyDown={keepShortcuts}
        className={cn(
          'absolute inset-y-0 flex flex-col overflow-y-auto bg-surface shadow-lg',
          within ? 'max-w-full' : 'max-w-[90vw]',
          side === 'right' ? 'right-0' : 'left-0',
          className,
        )}
        style={{ width }}
      >
        {children}
      </div>
    </div>,
    within ?? document.body,
  );
}

function keepFocusInside(event: KeyboardEvent, panel: HTMLElement): void {
  const stops = [...panel.querySelectorAll<HTMLElement>(FOCUSABLE)].filter((stop) => stop.tabIndex !== -1);
  const first = stops[0];
  const last = stops.at(-1);
  const current = document.activeElement;
  let next: HTMLElement | undefined;
  if (!first || !last) next = panel;
  else if (event.shiftKey && (current === first || current === panel)) next = last;
  else if (!event.shiftKey && current === last) next = first;
  if (!next) return;
  event.preventDefault();
  next.focus();
}
