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
import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import type { AiRequest } from '@/common/cards/ai-request';
import { cn, StatusPill } from '@/src/components/kit';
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
  Strip,
  VerificationBody,
} from './request-bodies/rich-bodies';
import { answerSummary, isSettled, timeLeft } from './request-lifecycle.pure';
import { richOptions } from './request-types';

/**
 * Fallback icon by request type, used when the request's own options carry none. A type that is
 * not listed gives undefined, and the header then leaves the icon out.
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
};

/**
 * Bodies that read the request itself. Body looks here only after RICH has no entry for the type.
 * Note that "information" belongs here while "info" is a separate type with a rich body.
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
 * Bodies that work from the result of richOptions and never see the request. An entry here takes
 * precedence over one in PLAIN.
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
 * Left border colour by priority. The card falls back to the "normal" entry for a priority that is
 * not listed, so that key has to stay.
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
  /** Delivers the answer; it reports its own failures. */
  onRespond: (id: string, answer: { response: Record<string, unknown> }) => Promise<unknown>;
  onCancel?: (id: string) => unknown;
}

/** What an agent waits for, with the controls to answer it. */
export function AiRequestCard({ request, variant, onRespond }: AiRequestCardProps) {
  const { type, status, title, message, priority, metadata } = request;
  const options = richOptions(request);
  const Icon = ICONS[type];
  const screenshot = metadata?.screenshot_url;
  // The hook runs for settled requests too, since hooks must be called on each render. A null or
  // empty result leaves the timer out of the header.
  const left = useTimeLeft(request);
  // Only the exact word "glass" switches to the dark theme and the translucent background. The
  // type admits other strings, and they all get the raised look.
  const glass = variant === 'glass';
  return (
    <article
      aria-label={title}
      data-theme={glass ? 'dark' : undefined}
      className={cn(
        'animate-brimlet-in space-y-2.5 rounded-lg border border-l-3 p-3.5',
        glass ? 'bg-white/8 backdrop-blur-md' : 'bg-raised shadow-sm',
        EDGE[priority] ?? EDGE.normal,
        isSettled(request) && 'opacity-60',
      )}
    >
      <header className="flex items-center gap-2">
        {options?.icon ? (
          <span aria-hidden="true">{options.icon}</span>
        ) : Icon ? (
          <Icon aria-hidden="true" className="size-4 shrink-0 text-muted-foreground" />
        ) : null}
        <h3 className="min-w-0 flex-1 font-medium">{title}</h3>
        {priority === 'urgent' ? <StatusPill tone="danger" label="URGENT" /> : null}
        {priority === 'high' ? <StatusPill tone="warning" label="HIGH" /> : null}
        {left ? (
          <span className="flex items-center gap-1 text-faint text-xs tabular-nums">
            <Timer aria-hidden="true" className="size-3.5" />
            {left}
          </span>
        ) : null}
      </header>
      {message ? <p className="whitespace-pre-wrap text-muted-foreground">{message}</p> : null}
      {typeof screenshot === 'string' ? <Strip src={screenshot} alt="Screenshot context" /> : null}
      <State request={request} />
      {status === 'pending' ? (
        <Body request={request} respond={(response) => onRespond(request.id, { response })} />
      ) : null}
    </article>
  );
}

/**
 * Chooses the controls by type and hands them a respond that already knows the request's id. The
 * card mounts this only while the status is "pending", so unsent text and picks are dropped once
 * the request settles.
 */
function Body({ request, respond }: BodyProps) {
  const options = richOptions(request);
  const Rich = RICH[request.type];
  // A rich type without options renders nothing instead of trying PLAIN, because its body would
  // have no buttons or details to show. Title, message and state line still appear in the card.
  if (Rich) return options ? <Rich options={options} respond={respond} /> : null;
  const Plain = PLAIN[request.type];
  return Plain ? <Plain request={request} respond={respond} /> : null;
}

/**
 * One line that tells how the request ended. A status without a case, "pending" among them, falls
 * through to null.
 */
function State({ request }: { request: AiRequest }) {
  const line = (icon: ReactNode, text: string) => (
    <p className="flex items-center gap-1.5">
      {icon}
      {text}
    </p>
  );
  // Several status words share an outcome, and the stacked cases give them the same line. Add a
  // new spelling to the matching group, otherwise the card shows no outcome for it.
  switch (request.status) {
    case 'responded':
    case 'acted':
    case 'answered':
      return request.response
        ? line(<CircleCheck aria-hidden="true" className="size-4 text-success" />, answerSummary(request))
        : null;
    case 'expired':
    case 'timeout':
      return line(<Clock aria-hidden="true" className="size-4 text-faint" />, 'Expired');
    case 'cancelled':
      return line(<Ban aria-hidden="true" className="size-4 text-faint" />, 'Cancelled');
  }
  return null;
}

/**
 * Works out the remaining time from the clock at each tick instead of counting down, so a late or
 * skipped tick corrects itself with the next one.
 */
function useTimeLeft(request: AiRequest): string | null {
  const [now, setNow] = useState(() => Date.now());
  // Reduced to a boolean so that the effect below depends on a plain value: a new request object
  // with the same answer does not restart the interval. A timeout of 0 counts as no timeout.
  const ticks = request.status === 'pending' && Boolean(request.timeout_seconds && request.created_at);
  useEffect(() => {
    if (!ticks) return;
    // The stored time dates from the first render or the last tick. Refreshing it here avoids a
    // stale figure for the first second when ticking starts later.
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [ticks]);
  return timeLeft(request, now);
}
