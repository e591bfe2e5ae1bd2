'use client';

import {
  Check,
  ChevronDown,
  CircleAlert,
  CircleX,
  Clock,
  type LucideIcon,
  MessagesSquare,
  SkipForward,
} from 'lucide-react';
import Link from 'next/link';
import { useState } from 'react';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import type { ChatWebhookTrigger, TriggerEvent } from '@/common/records/automation';
import { readTime } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { getTriggerEvents, getTriggerTasks } from '@/src/actions/automations';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { Ago } from '@/src/components/common/ago';
import { chatAppOf } from '@/src/components/connections/chat-app-catalogue';
import { cn, EmptyState, ErrorNote, Spinner } from '@/src/components/kit';
import { StatusBadge } from '@/src/components/records/status-badge';
import { ChatAppMark } from './chat-app-mark';
import { eventsWithoutTask } from './chat-apps.pure';

/** What became of the messages: tasks for the agent, and those of which nothing came. */
export const TriggerHistory = ({ triggers }: { triggers: readonly ChatWebhookTrigger[] }) => (
  <>
    <div className="peer space-y-6">
      {triggers.map((trigger) => (
        <HistoryOf key={trigger.id} trigger={trigger} />
      ))}
    </div>
    <EmptyState icon={<MessagesSquare />} title="No history yet" className="peer-[:not(:empty)]:hidden">
      Tasks and events will appear here when webhook messages are processed
    </EmptyState>
  </>
);

/** Messages come in at the cloud, which tells nobody here. */
const READING = { about: { kind: 'automations' }, refreshMs: 5_000 } as const;

/** Nothing where no message has come through it. */
function HistoryOf({ trigger }: { trigger: ChatWebhookTrigger }) {
  const { id, name, chat_webhook_config: config } = trigger;
  // Tasks and events are two separate reads, repeated every five seconds, so either can be there,
  // or fail, before the other.
  const tasks = useCloudRead(`automations/triggers/${id}/tasks`, () => getTriggerTasks(id), READING);
  const events = useCloudRead(`automations/triggers/${id}/events`, () => getTriggerEvents(id), READING);
  const made = tasks.data ?? [];
  const loading = tasks.loading || events.loading;
  // Whether a task came of an event is known once the tasks are.
  const others = tasks.loading ? [] : eventsWithoutTask(made, events.data ?? []);
  // One note for both reads, with the failure of the tasks first; its retry repeats both.
  const error = tasks.error ?? events.error;
  const count = made.length + others.length;
  // Must be null and not an empty element: the hint "No history yet" shows only while the list
  // before it has no children at all. While loading or after a failure the section stays, to show
  // that.
  if (!loading && !error && count === 0) return null;
  const reload = () => {
    tasks.reload();
    events.reload();
  };
  // `||` also covers an empty type. Where the catalogue has no such app, the mark falls back to a
  // webhook icon and the heading to the type itself, as in "custom Webhook".
  const type = config?.app_type || 'custom';
  const app = chatAppOf(type);
  // Tasks come first and the events after them; the two aren't merged by time. What has been read
  // stays visible while the other part loads.
  return (
    <section>
      <h3 className="mb-2 flex items-center gap-2.5 font-medium text-sm">
        <ChatAppMark app={app} size={28} />
        {name || `${app?.name ?? type} Webhook`}
        {count > 0 ? <span className="font-normal text-faint">({plural(count, 'item')})</span> : null}
      </h3>
      {error ? <ErrorNote className="mb-2" reason={error.message} onRetry={reload} /> : null}
      {count > 0 ? (
        <ul className="divide-y rounded-lg border bg-surface">
          {made.map((task) => (
            <TaskRow key={task.id} task={task} />
          ))}
          {others.map((event) => (
            <EventRow key={event.id} event={event} />
          ))}
        </ul>
      ) : null}
      {loading ? <Spinner className="w-full justify-center py-4" /> : null}
    </section>
  );
}

/**
 * Stands for each status that `STATUS` doesn't list.
 */
const QUEUED: [LucideIcon, string] = [Clock, 'text-faint'];
/**
 * `Partial` makes a lookup possibly undefined, so the compiler insists on a fallback for unknown
 * statuses.
 */
const STATUS: Partial<Record<string, [LucideIcon, string]>> = {
  completed: [Check, 'text-success'],
  in_progress: [CircleAlert, 'text-warning'],
  failed: [CircleX, 'text-danger'],
  cancelled: [CircleX, 'text-faint'],
};

const ROW = 'flex w-full items-center gap-3 px-4 py-2.5 text-left text-sm';
const PRESSED = 'bm-focus -outline-offset-2 hover:bg-accent';

/**
 * Gives the time three ways: as stored for machines, in the reader's own format on hovering, and
 * as visible text through `Ago`.
 */
const Stamp = ({ status, at }: { status: string; at: string }) => (
  <>
    <StatusBadge status={status} />
    <time
      dateTime={at}
      title={new Date(readTime(at)).toLocaleString()}
      className="shrink-0 text-faint text-xs"
    >
      <Ago at={at} />
    </time>
  </>
);

/**
 * Leads to the task on the dashboard. Without a name the text of the task itself is shown, cut to
 * one line.
 */
function TaskRow({ task: { id, name, task, status, created_at } }: { task: AiAgentTask }) {
  const [Icon, colour] = STATUS[status] ?? QUEUED;
  return (
    <li>
      <Link href={`/dashboard?taskId=${encodeURIComponent(id)}`} className={cn(ROW, PRESSED)}>
        <Icon aria-hidden="true" className={cn('size-4 shrink-0', colour)} />
        <span className="min-w-0 flex-1 truncate">{name || task}</span>
        <Stamp status={status} at={created_at} />
      </Link>
    </li>
  );
}

/**
 * Gets only events that `eventsWithoutTask` let through, so the status is either `failed` or
 * `skipped`.
 */
function EventRow({
  event: { status, created_at, error_message, evaluation_result },
}: {
  event: TriggerEvent;
}) {
  const [open, setOpen] = useState(false);
  // The empty object keeps the destructuring from throwing when there was no evaluation.
  const { reasoning, confidence } = evaluation_result ?? {};
  // Because of that filter, whatever isn't `failed` can be worded as skipped.
  const [Icon, colour, words] =
    status === 'failed'
      ? [CircleX, 'text-danger', 'Event processing failed']
      : [SkipForward, 'text-faint', 'Event skipped (not matched)'];
  // Confidence alone doesn't count as a detail; it is only shown along with an error or a
  // reasoning.
  const details = Boolean(error_message || reasoning);
  // The same content for both forms of the row, the plain one and the one that opens.
  const row = (
    <>
      <Icon aria-hidden="true" className={cn('size-4 shrink-0', colour)} />
      <span className="min-w-0 flex-1 truncate">{words}</span>
      <Stamp status={status} at={created_at} />
    </>
  );
  // With nothing to unfold the row is no button, so the keyboard doesn't stop at it.
  if (!details) return <li className={ROW}>{row}</li>;
  // Confidence is a share of one, so 0.874 reads as 87%. The test for a number lets 0 through as
  // "0%", which a test for truth would hide.
  return (
    <li>
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)} className={cn(ROW, PRESSED)}>
        {row}
        <ChevronDown aria-hidden="true" className={cn('size-4 text-faint', open && 'rotate-180')} />
      </button>
      {open ? (
        <dl className="space-y-2 bg-muted px-4 py-3 text-xs [&_dt]:font-medium">
          {error_message ? (
            <div>
              <dt>Error</dt>
              <dd className="text-danger">{error_message}</dd>
            </div>
          ) : null}
          {reasoning ? (
            <div>
              <dt>Evaluation Reasoning</dt>
              <dd>{reasoning}</dd>
            </div>
          ) : null}
          {typeof confidence === 'number' ? <div>Confidence: {Math.round(confidence * 100)}%</div> : null}
        </dl>
      ) : null}
    </li>
  );
}
