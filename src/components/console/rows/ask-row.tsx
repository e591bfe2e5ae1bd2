'use client';

import { ShieldQuestionMark } from 'lucide-react';
import { toast } from 'sonner';
import { asksForDecision } from '@/common/cards/ai-request';
import type { ConsoleAsk } from '@/common/daemon/console';
import { wordsOnly } from '@/common/text/words-only.pure';
import { track } from '@/src/analytics/analytics';
import { LeaveRequest } from '@/src/components/conversation/questions/requests/leave-request';
import { respondToRequest } from '@/src/components/conversation/questions/requests/request-routing';
import { Button, ErrorNote, useTry } from '@/src/components/kit';
import { ROW_BUTTON, RowFrame, type Variant } from './marks';

/** An agent's question; a yes or no is answered right here. */
export function AskRow({
  ask,
  work,
  onAnswered,
  onOpen,
  readOnly = false,
  surface = 'in-app',
  variant = 'notch',
}: {
  ask: ConsoleAsk;
  /** What it is about. */
  work?: string;
  /** The caller reads the project again. */
  onAnswered: () => void;
  /**
   * Runs from the text of the row as well as from the "Open request" button.
   */
  onOpen: () => void;
  /**
   * Takes away the means to answer or leave the request; opening it is still possible.
   */
  readOnly?: boolean;
  /**
   * Goes into the analytics event to tell where the answer was given; the row looks the same for
   * each value.
   */
  surface?: string;
  variant?: Variant;
}) {
  // An answer that failed while the question still stands returns its message, to be shown below
  // the buttons. Success returns null, and a question that has gone is told in a toast.
  const [answering, answer, error] = useTry('Your answer', async (response: 'yes' | 'no') => {
    const outcome = await respondToRequest(ask.id, response);
    // Comes before the outcome is looked at, so the project is read again after a failed answer
    // too, for example when the question was settled elsewhere.
    onAnswered();
    if (outcome.ok) {
      // Recorded for answers that were accepted; failed ones leave no event.
      const decision = response === 'yes' ? 'approved' : 'declined';
      track('attention_answered', { surface, kind: 'ask', decision });
      return null;
    }
    if (!outcome.gone) return outcome.message;
    // The row goes with the question.
    toast.info(outcome.message);
  });

  // Approve and "Not now" need three things: the row isn't read-only, the ask has no `href`, and
  // its type is one for a decision. If one is missing, the request has to be opened instead. The
  // message is left out when it just repeats the title.
  return (
    <RowFrame
      variant={variant}
      icon={<ShieldQuestionMark aria-hidden="true" className="size-4.5 text-warning" />}
    >
      <button type="button" onClick={onOpen} className={ROW_BUTTON}>
        <span className="block truncate font-medium">{ask.title || 'Agent request'}</span>
        {ask.message && ask.message !== ask.title ? (
          <span className="line-clamp-2 text-muted-foreground text-xs">{wordsOnly(ask.message)}</span>
        ) : null}
        {work ? <span className="block truncate text-faint text-xs">{work}</span> : null}
      </button>
      <div className="mt-2 flex gap-1.5">
        {!readOnly && !ask.href && asksForDecision(ask.type) ? (
          <>
            <Button size="xs" onClick={() => answer('yes')} loading={answering}>
              Approve
            </Button>
            <Button size="xs" variant="outline" disabled={answering} onClick={() => answer('no')}>
              Not now
            </Button>
          </>
        ) : (
          <>
            <Button size="xs" variant="outline" onClick={onOpen}>
              Open request
            </Button>
            {readOnly ? null : <LeaveRequest ask={ask} />}
          </>
        )}
      </div>
      {error ? <ErrorNote compact reason={error} className="mt-1.5" /> : null}
    </RowFrame>
  );
}
