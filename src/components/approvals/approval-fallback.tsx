'use client';

import { useEffect, useRef, useState } from 'react';
import { passFocusToPage } from '@/src/components/kit/use-return-focus';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useApprovalCenter } from './approval-center';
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
  const { decisions, claimed, respond } = useApprovalCenter();
  const section = useRef<HTMLElement>(null);
  const open = decisions.filter(({ id }) => !claimed.has(id));
  const inApp = useApprovalsInApp(decisions.map(({ id }) => id).join());
  /** The button that was pressed goes with its question: the keyboard goes on at the next one, or in the page. */
  const answer = async (id: string, allow: boolean) => {
    await respond(id, allow);
    if (section.current && document.activeElement === document.body) section.current.focus();
    else passFocusToPage();
  };
  if (!inApp || open.length === 0) return null;
  return (
    <section
      ref={section}
      tabIndex={-1}
      aria-label="Approvals waiting for you"
      // The room around the cards is their shadows'; what lies under it can still be pressed.
      className="pointer-events-none fixed right-0 bottom-0 z-40 flex max-h-[80vh] w-104 max-w-full flex-col gap-2 overflow-y-auto p-4 outline-none"
    >
      {open.map((decision, place) => (
        <DecisionCard
          key={decision.id}
          place={place}
          decision={decision}
          className="pointer-events-auto shrink-0 rounded-lg bg-raised shadow-lg"
          onApprove={() => answer(decision.id, true)}
          onDeny={() => answer(decision.id, false)}
        />
      ))}
    </section>
  );
}
