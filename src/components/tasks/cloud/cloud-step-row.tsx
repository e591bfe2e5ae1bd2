'use client';

import {
  ChevronRight,
  CircleCheck,
  CircleSlash,
  CircleX,
  ExternalLink,
  FileText,
  Globe,
  type LucideIcon,
  MessageCircleQuestion,
  Monitor,
} from 'lucide-react';
import { useState } from 'react';
import type { TaskStep } from '@/src/actions/task-records';
import { openExternalUrl } from '@/src/components/common/open-links';
import { cn, Spinner } from '@/src/components/kit';
import { stepToTimelineItem, type TaskTimelineItem, type TimelineKind } from './task-timeline.pure';

/**
 * Partial on purpose of the lookup in StepMark: a kind without an entry gets the plain check mark.
 * The icons here are used for completed steps.
 */
const KIND_ICON: Readonly<Partial<Record<TimelineKind, LucideIcon>>> = {
  decision: MessageCircleQuestion,
  browser: Globe,
  file: FileText,
  desktop: Monitor,
};

/** What a step gave back, as text; tools often wrap it, and store it as text of JSON. */
export function stepResultText(results: unknown, depth = 0): string {
  // Null and undefined give '', which the row takes as nothing to show. Other bare values are
  // kept: 0 becomes '0' and false becomes 'false'.
  if (results === null || results === undefined) return '';
  if (typeof results === 'string') {
    const text = results.trim();
    // Only text that looks like an object or a list from end to end is parsed, so '42' stays as it
    // is. The depth is shared by parsing and unwrapping and stops both after six levels.
    if (depth < 6 && (/^\{[\s\S]*\}$/.test(text) || /^\[[\s\S]*\]$/.test(text))) {
      try {
        // '{"output":"done"}' is parsed at depth 0, unwrapped as an object at depth 1, and comes
        // back from depth 2 as 'done'.
        return stepResultText(JSON.parse(text), depth + 1);
      } catch {
        // Text with braces around it that is not valid JSON is shown as it stands, trimmed.
        return text;
      }
    }
    return text;
  }
  if (typeof results !== 'object') return String(results);
  // Works on lists as well: an empty list or object gives '', and the only entry of a list has the
  // key '0', so it is not unwrapped.
  const [only, ...others] = Object.entries(results);
  if (!only) return '';
  // A wrapper is dropped only when it holds nothing else. With a second key, such as an exit code
  // beside the output, the whole object is printed so that nothing gets lost.
  if (others.length === 0 && depth < 6 && ['result', 'results', 'output'].includes(only[0])) {
    return stepResultText(only[1], depth + 1);
  }
  return JSON.stringify(results, null, 2);
}

/** One step of a cloud task; what it gave back, or why it failed, is one press away. */
export function AiAgentTaskChatStep({ step }: { step: TaskStep }) {
  const [open, setOpen] = useState(false);
  const item = stepToTimelineItem(step);
  const { title, summary, detail, technical, status } = item;
  // 'Step failed' says no more than the red mark does, so it doesn't count as a reason and can't
  // make the row open by itself.
  const reason = detail?.kind === 'error' && detail.message !== 'Step failed' ? detail.message : null;
  // Pages under other schemes, such as about:blank, get no button, and openExternalUrl is not
  // called for them.
  const address =
    detail?.kind === 'browser' && /^https?:\/\//i.test(detail.url ?? '') ? detail.url : undefined;
  const picture = detail?.kind === 'browser' || detail?.kind === 'desktop' ? detail.screenshotUrl : undefined;
  // A screenshot takes the place of the raw results. Where there is none, results equal to the
  // reason are printed once, as the reason.
  const results = picture ? '' : stepResultText(step.results);
  const row = (
    <>
      <StepMark item={item} cancelled={step.status === 'cancelled'} />
      <span className="min-w-0 flex-1">
        <span className={cn('block', technical && status !== 'failed' && 'text-faint')}>{title}</span>
        {summary && summary !== title ? (
          <span className="line-clamp-2 block text-muted-foreground text-xs">{summary}</span>
        ) : null}
      </span>
    </>
  );
  // With nothing behind it the step is a plain row, so there is no button that would open an empty
  // space.
  if (!results && !reason && !picture && !address) {
    return <li className="flex items-start gap-2 px-2 py-1.5">{row}</li>;
  }
  return (
    <li>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex w-full items-start gap-2 rounded-md px-2 py-1.5 text-left hover:bg-accent"
      >
        {row}
        <ChevronRight
          aria-hidden="true"
          className={cn('mt-0.5 size-4 shrink-0 text-faint transition-transform', open && 'rotate-90')}
        />
      </button>
      {open ? (
        <div className="mt-1 mb-2 ml-8 space-y-2">
          {address ? (
            <button
              type="button"
              onClick={() => openExternalUrl(address)}
              className="bm-focus flex max-w-full items-center gap-1.5 rounded-sm text-link text-xs hover:underline"
            >
              <span className="truncate">{address}</span>
              <ExternalLink aria-hidden="true" className="size-3 shrink-0" />
            </button>
          ) : null}
          {picture ? (
            // biome-ignore lint/performance/noImgElement: what the agent saw
            <img src={picture} alt="What the agent saw" className="max-h-80 rounded-md border" />
          ) : null}
          {reason ? <p className="whitespace-pre-wrap break-words text-danger text-xs">{reason}</p> : null}
          {results && results !== reason ? (
            <pre className="max-h-72 overflow-auto whitespace-pre-wrap break-words rounded-md bg-muted p-3 font-mono text-xs">
              {results}
            </pre>
          ) : null}
        </div>
      ) : null}
    </li>
  );
}

/**
 * The order matters: failed comes before cancelled, and cancelled before completed, so a stopped
 * step doesn't get a mark labelled 'Done'. The cancelled flag comes from the step itself, beside
 * the status of the timeline item.
 */
function StepMark({ item: { status, kind }, cancelled }: { item: TaskTimelineItem; cancelled: boolean }) {
  const look = 'mt-0.5 size-4 shrink-0';
  if (status === 'active') return <Spinner className="mt-0.5 [&_svg]:size-4" />;
  if (status === 'failed') return <CircleX aria-label="Failed" className={cn(look, 'text-danger')} />;
  if (cancelled) return <CircleSlash aria-label="Stopped" className={cn(look, 'text-faint')} />;
  if (status === 'completed') {
    const Icon = KIND_ICON[kind];
    return Icon ? (
      <Icon aria-label="Done" className={cn(look, 'text-muted-foreground')} />
    ) : (
      <CircleCheck aria-label="Done" className={cn(look, 'text-success')} />
    );
  }
  // Any status left over gets an empty ring, which screen readers skip.
  return <span aria-hidden="true" className="m-1 mt-1.5 size-2 shrink-0 rounded-full border border-input" />;
}
