'use client';

import { DismissableLayer } from 'radix-ui/internal';
import { type RefObject, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useFrontDialog } from '@/src/components/kit/front-dialog';
import { placeOfKeyboard, returnKeyboard } from '@/src/components/kit/use-return-focus';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useApprovalCenter } from './approval-center';
import type { ApprovalDecision } from './approval-decision.pure';
import { DecisionCard } from './decision-card';

/**
 * Whether questions show in the app instead of in a window of their own. That window comes up with the next question or
 * answer, so what stands here when the owner changes to it stays until then. `open` names all that waits.
 */
function useApprovalsInApp(open: string): boolean {
  const [inApp, setInApp] = useState(false);
  useEffect(() => {
    if (!open) return setInApp(false);
    desktopApi()
      ?.getApprovalSurface()
      .then(
        (surface) => setInApp(surface === 'in-app'),
        () => {},
      );
  }, [open]);
  useEffect(
    () =>
      desktopApi()?.onApprovalSurfaceChanged((surface) => {
        if (open && surface === 'in-app') setInApp(true);
      }),
    [open],
  );
  return inApp;
}

/** Decisions that no page shows in its own place. */
export function ApprovalFallback() {
  const { decisions, claimed } = useApprovalCenter();
  const dialog = useFrontDialog();
  // What a page shows can't be reached behind a dialog.
  const open = dialog ? decisions : decisions.filter(({ id }) => !claimed.has(id));
  const inApp = useApprovalsInApp(decisions.map(({ id }) => id).join());
  if (!inApp || open.length === 0) return null;
  return dialog ? (
    createPortal(<OpenDecisions decisions={open} dialog={dialog} />, dialog)
  ) : (
    <OpenDecisions decisions={open} />
  );
}

/** What lies under the questions can be scrolled out from there. */
function useRoomBelowPage(section: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const { style } = document.documentElement;
    const observer = new ResizeObserver(([entry]) =>
      style.setProperty('--questions-height', `${entry?.borderBoxSize[0]?.blockSize ?? 0}px`),
    );
    if (section.current) observer.observe(section.current);
    return () => {
      observer.disconnect();
      style.removeProperty('--questions-height');
    };
  }, [section]);
}

/** In a dialog they are a part of it for mouse, keyboard and screen readers, and still stand in the window's corner. */
function OpenDecisions({ decisions, dialog }: { decisions: ApprovalDecision[]; dialog?: HTMLElement }) {
  const { respond } = useApprovalCenter();
  const section = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (dialog) section.current?.showPopover();
  }, [dialog]);
  useRoomBelowPage(section);
  const [before] = useState(placeOfKeyboard);
  /** The button that was pressed goes with its question: the keyboard goes on at the next one, or where it was before. */
  const answer = async (id: string, allow: boolean) => {
    await respond(id, allow);
    if (section.current) {
      if (document.activeElement === document.body) section.current.focus();
    } else returnKeyboard(before?.isConnected || !dialog?.isConnected ? before : dialog);
  };
  return (
    // A press on it is none beside the dialog, which would close that.
    <DismissableLayer.Branch
      ref={section}
      role="region"
      tabIndex={-1}
      popover={dialog && 'manual'}
      aria-label="Approvals waiting for you"
      // The room around the cards is their shadows'; what lies under it can still be pressed.
      className="pointer-events-none fixed inset-auto right-0 bottom-0 z-40 flex max-h-[80vh] w-104 max-w-full flex-col gap-2 overflow-y-auto bg-transparent p-4 text-foreground outline-none"
    >
      {decisions.map((decision, place) => (
        <DecisionCard
          key={decision.id}
          place={place}
          decision={decision}
          className="pointer-events-auto shrink-0 rounded-lg bg-raised shadow-lg"
          onApprove={() => answer(decision.id, true)}
          onDeny={() => answer(decision.id, false)}
        />
      ))}
    </DismissableLayer.Branch>
  );
}
