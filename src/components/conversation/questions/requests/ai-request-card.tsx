'use client';

import {
  Ban,
  Check,
  CircleCheck,
  Clock,
  Info,
  type LucideIcon,
  Send,
  ShieldCheck,
  Timer,
  TriangleAlert,
  Upload,
} from 'lucide-react';
import { type ComponentType, type ReactNode, useEffect, useRef, useState } from 'react';
import { askWords } from '@/common/cards/agent-blocks.pure';
import { toAgentAsk } from '@/common/cards/ai-request';
import type { AiRequest, AiRequestType } from '@/common/records/ai-request';
import {
  CardId,
  CardPicture,
  forgetEntries,
  GenUICard,
  GenUICardHeader,
} from '@/src/components/conversation/cards/card-kit';
import { cn, StatusPill } from '@/src/components/kit';
import { isOwnReply, type RequestReply, type Respond, useReply } from './reply';
import { InfoBody, InformationBody } from './request-bodies/info-body';
import {
  ApprovalBody,
  type BodyProps,
  ChoiceBody,
  ConfirmationBody,
  FileUploadBody,
  InputBody,
} from './request-bodies/plain-bodies';
import {
  AuthBody,
  DecisionBody,
  ErrorBody,
  type RichBodyProps,
  SensitiveBody,
  STRIP,
  VerificationBody,
} from './request-bodies/rich-bodies';
import { isSettled, requestAnswerSummary, timeLeft } from './request-lifecycle.pure';
import { richOptions } from './request-options.pure';

/**
 * The satisfies clause makes the compiler demand an icon for every known type, while the wider
 * annotation lets any string be looked up. An unknown type finds nothing, and the header then gets
 * no icon from here.
 */
const ICONS: Readonly<Record<string, LucideIcon>> = {
  approval: ShieldCheck,
  auth: ShieldCheck,
  verification: ShieldCheck,
  sensitive: ShieldCheck,
  input: Send,
  choice: Check,
  decision: Check,
  file_upload: Upload,
  confirmation: TriangleAlert,
  error: TriangleAlert,
  information: Info,
  info: Info,
} satisfies Record<AiRequestType, LucideIcon>;

/**
 * These bodies take the request as it is. A type belongs either here or in RICH, and the compiler
 * doesn't insist on it: a type missing from both gets a header and no controls.
 */
const PLAIN: Readonly<Record<string, ComponentType<BodyProps>>> = {
  approval: ApprovalBody,
  input: InputBody,
  choice: ChoiceBody,
  file_upload: FileUploadBody,
  confirmation: ConfirmationBody,
  information: InformationBody,
};
/**
 * These bodies take what richOptions has read out of the request. Note that info stands here and
 * information in PLAIN, each with its own form of answer.
 */
const RICH: Readonly<Record<string, ComponentType<RichBodyProps>>> = {
  auth: AuthBody,
  decision: DecisionBody,
  verification: VerificationBody,
  sensitive: SensitiveBody,
  error: ErrorBody,
  info: InfoBody,
};

/**
 * A priority that isn't listed gets the edge of normal.
 */
const EDGE: Readonly<Record<string, string>> = {
  low: 'border-l-(--bm-text-tertiary)',
  normal: 'border-l-(--bm-blue)',
  high: 'border-l-(--bm-warning-dot)',
  urgent: 'border-l-(--bm-danger-dot)',
};

export interface AiRequestCardProps {
  request: AiRequest;
  /** "glass" on dark translucent surfaces. */
  variant?: 'glass' | (string & {});
  /**
   * False or a rejection frees the controls for another try; true keeps them at rest for as long
   * as the card is mounted.
   */
  onRespond: Respond;
  onCancel?: (id: string) => unknown;
}

/** Where the card of a request stands in its page. */
export const requestCardId = (id: string) => `request:${id}`;

/** What an agent waits for, with the controls to answer it. */
export function AiRequestCard({ request, variant, onRespond }: AiRequestCardProps) {
  const { id, type, status, priority, metadata } = request;
  const { title, text } = askWords(toAgentAsk(request)!);
  // Takes the focus after a press. The tabIndex of -1 lets code focus the card without making it a
  // tab stop.
  const card = useRef<HTMLElement>(null);
  const own = requestCardId(id);
  // The reply is held here and not in the body, so the lock against a second answer outlives a
  // body that is replaced when the status changes.
  const reply = useReply(request, async (of, answer) => {
    // What was pressed goes: whoever moves by keyboard stays at this card.
    if (!isOwnReply(answer.response)) card.current?.focus({ preventScroll: true });
    const settled = await onRespond(of, answer);
    // Has to wait for the outcome: after a failure the person's entries must still be there to
    // send again. A rejection skips this line too, and useReply turns it into false.
    if (settled) forgetEntries(own);
    return settled;
  });
  const Icon = ICONS[type];
  // Metadata is free in form, so the value is drawn only if it proves to be a string.
  const screenshot = metadata?.screenshot_url;
  const glass = variant === 'glass';
  // Controls exist only while the request is pending. Any other status swaps the body for its
  // outcome, which also unmounts the timers of the notices that answer by themselves.
  return (
    <CardId value={own}>
      <GenUICard
        ref={card}
        id={own}
        tabIndex={-1}
        aria-label={title}
        data-theme={glass ? 'dark' : undefined}
        className={cn(
          'animate-brimlet-in border-l-3 outline-none',
          glass ? 'bg-white/8 backdrop-blur-md' : 'bg-raised shadow-sm',
          EDGE[priority] ?? EDGE.normal,
          isSettled(request) && 'bm-recedes',
          isSettled(request) && glass && 'bg-white/5 shadow-none',
        )}
      >
        <GenUICardHeader
          icon={richOptions(request)?.icon || (Icon ? <Icon /> : null)}
          title={title}
          description={text}
          badge={
            <>
              {priority === 'urgent' ? <StatusPill tone="danger" label="URGENT" /> : null}
              {priority === 'high' ? <StatusPill tone="warning" label="HIGH" /> : null}
              <TimeLeft request={request} />
            </>
          }
        />
        {typeof screenshot === 'string' ? (
          <CardPicture url={screenshot} alt="Screenshot context" className={STRIP} />
        ) : null}
        {status === 'pending' ? <Body request={request} reply={reply} /> : <Outcome request={request} />}
      </GenUICard>
    </CardId>
  );
}

function Body({ request, reply }: { request: AiRequest; reply: RequestReply }) {
  const options = richOptions(request);
  const Rich = RICH[request.type];
  // RICH is asked first, and its bodies can't do without options: if richOptions yields none,
  // nothing is drawn below the header.
  if (Rich) return options ? <Rich options={options} reply={reply} /> : null;
  const Plain = PLAIN[request.type];
  return Plain ? <Plain request={request} reply={reply} /> : null;
}

function Outcome({ request }: { request: AiRequest }) {
  const line = (icon: ReactNode, text: string) => (
    <p className="flex items-start gap-1.5 [&_svg]:mt-px [&_svg]:size-4 [&_svg]:shrink-0">
      {icon}
      <span className="min-w-0">{text}</span>
    </p>
  );
  // A status without a case here falls through to null and leaves just the header.
  switch (request.status) {
    case 'responded':
    case 'acted':
      // An answered request that carries no response has nothing to sum up, so no line is drawn.
      return request.response
        ? line(<CircleCheck aria-hidden="true" className="text-success" />, requestAnswerSummary(request))
        : null;
    case 'expired':
      return line(<Clock aria-hidden="true" className="text-faint" />, 'Expired');
    case 'cancelled':
      return line(<Ban aria-hidden="true" className="text-faint" />, 'Cancelled');
  }
  return null;
}

function TimeLeft({ request }: { request: AiRequest }) {
  const [now, setNow] = useState(() => Date.now());
  // Only a pending request with both a start and a nonzero limit needs a clock; the others render
  // once and run no interval.
  const ticks = request.status === 'pending' && Boolean(request.timeout_seconds && request.created_at);
  useEffect(() => {
    if (!ticks) return;
    // The time kept in state may be old when ticking begins after the mount, and the first tick is
    // a second away.
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [ticks]);
  // Worked out on every render, ticking or not; an empty result hides the timer.
  const left = timeLeft(request, now);
  if (!left) return null;
  return (
    <span aria-live="off" className="ml-auto flex items-center gap-1 text-faint text-xs tabular-nums">
      <Timer aria-hidden="true" className="size-3.5" />
      {left}
    </span>
  );
}
