'use client';

import { useEffect, useRef } from 'react';
import { isRecent } from '@/common/time-limit';
import { FloatingCard } from '@/src/components/desktop-window/floating-card';
import { Kbd } from '@/src/components/kit/card';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useApprovalRequests } from '@/src/quarn-client/use-approvals';
import { toApprovalDecision } from './approval-decision.pure';
import { DecisionCard } from './decision-card';

/** The window takes the focus from whatever the user is typing in: keys count only after a pause. */
const TYPING_PAUSE_MS = 1_000;

/** Keys that answer, by themselves or by pressing the button that has the focus. */
const ANSWERS = new Set(['Enter', ' ', 'Escape']);
const MOVES = new Set(['Tab', 'Shift']);

/** All questions that wait, the oldest on top. It fills a window of its own over every application. */
export function ApprovalHud() {
  const { requests, respond } = useApprovalRequests();
  const first = requests[0]?.id;
  useAnswerKeys(first, respond);

  return (
    <FloatingCard
      title="Approvals waiting for you"
      // The window grows to 720 pixels; more questions scroll.
      className="max-h-[696px] overflow-y-auto"
      onHeight={(height) => void desktopApi()?.approvalHudResize(height)}
    >
      {requests.map((request, place) => (
        <div key={request.id} className="border-b last:border-b-0">
          <DecisionCard
            place={place}
            takesFocus={request.id === first}
            decision={toApprovalDecision(request)}
            surface="hud"
            // The window has no frame to move it by, and may lie over what the question is about.
            className="[&>h2]:drag [&>p]:drag"
            onApprove={() => respond(request.id, 'allow')}
            onDeny={() => respond(request.id, 'deny')}
          />
          {/* With the question that they answer. */}
          {request.id === first ? (
            <p className="flex items-center gap-1.5 px-4 pb-3 text-faint text-xs">
              <Kbd>Enter</Kbd> approves
              <Kbd className="ml-2">Esc</Kbd> denies
              {requests.length > 1 ? <span className="ml-auto">{requests.length} waiting</span> : null}
            </p>
          ) : null}
        </div>
      ))}
    </FloatingCard>
  );
}

/** Enter approves the question on top, Escape denies it; never a key meant for another window. */
function useAnswerKeys(
  id: string | undefined,
  respond: (id: string, decision: 'allow' | 'deny') => unknown,
): void {
  const quietSince = useRef(0);

  useEffect(() => {
    if (!id) return;
    const restart = () => {
      quietSince.current = Date.now();
    };
    const onKey = (event: KeyboardEvent) => {
      // Who moves to a button is here already; what is typed for another window are letters.
      if (MOVES.has(event.key)) return;
      const settled = !isRecent(quietSince.current, TYPING_PAUSE_MS);
      restart();
      if (!ANSWERS.has(event.key)) return;
      const onButton = event.target instanceof HTMLButtonElement && event.key !== 'Escape';
      if (!settled) {
        event.preventDefault();
      } else if (!onButton && !event.repeat && event.key !== ' ') {
        event.preventDefault();
        respond(id, event.key === 'Enter' ? 'allow' : 'deny');
      }
    };
    restart();
    window.addEventListener('focus', restart);
    window.addEventListener('keydown', onKey, true);
    return () => {
      window.removeEventListener('focus', restart);
      window.removeEventListener('keydown', onKey, true);
    };
  }, [id, respond]);
}
