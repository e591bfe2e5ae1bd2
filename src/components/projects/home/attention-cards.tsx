'use client';

import { CircleAlert, CircleQuestionMark, ClipboardCheck, type LucideIcon, PackageCheck } from 'lucide-react';
import Link from 'next/link';
import { type ReactNode, useMemo } from 'react';
import { askWords } from '@/common/cards/agent-blocks.pure';
import { toAgentAsk } from '@/common/cards/ai-request';
import {
  type AttentionItem,
  BROKEN_OFF,
  type ConsoleAsk,
  type ConsolePayload,
} from '@/common/daemon/console';
import { attentionWords } from '@/common/tasks/attention-words.pure';
import type { ProposalState } from '@/common/tasks/task-work';
import { wordsOnly } from '@/common/text/words-only.pure';
import { aiTaskHref, consoleHref, taskHref } from '@/src/components/common/page-links.pure';
import { sessionsOf, workOfAsk } from '@/src/components/console/guidance.pure';
import { LeaveRequest } from '@/src/components/conversation/questions/requests/leave-request';
import { useProjectChannels } from '@/src/components/conversation/use-project-channels';
import { Button, cn, ErrorNote, useScrolledTo } from '@/src/components/kit';
import { usePlanDecision } from '@/src/components/tasks/use-plan-decision';

/**
 * Shows what waits on the owner as a grid of cards: questions from agents first, then tasks.
 * AttentionCards takes both lists from the feed, puts plan approvals ahead of other tasks and
 * gives each entry to QuestionCard or TaskCard. Both settle the words, the link and the buttons,
 * and leave the drawing to Frame. This table holds the icon, colour and default words by kind, and
 * its keys are the kinds that Frame accepts.
 */
const KIND = {
  ask: { icon: CircleQuestionMark, tone: 'text-warning', word: 'Question', action: 'Answer' },
  task_approval: { icon: ClipboardCheck, tone: 'text-warning', word: 'Pending', action: 'Review it' },
  task_failure: { icon: CircleAlert, tone: 'text-danger', word: "Didn't finish", action: 'Look into it' },
  task_review: { icon: PackageCheck, tone: 'text-success', word: 'Ready', action: 'Open' },
} satisfies Record<string, { icon: LucideIcon; tone: string; word: string; action: string }>;

/**
 * States of a proposal that get a word of their own on the card. A state that isn't listed falls
 * back to the word of its kind.
 */
const SHORT: Partial<Record<ProposalState, string>> = {
  asks: 'Question',
  stopped: 'Stopped',
  unplanned: 'No plan yet',
};

/** What the card of a task says of it at its top, and on the button that leads there. */
function wordsOf(item: AttentionItem): { word: string; action: string } {
  const { kind, proposal, dismissible } = item;
  // An entry that can be dismissed is called an open problem whatever its proposal says. Otherwise
  // the proposal decides: a task_approval whose proposal is "unplanned" reads "No plan yet"
  // instead of "Pending", and its button takes the action from attentionWords. Without a short
  // word, both come from KIND.
  const short = dismissible ? 'Open problem' : proposal && SHORT[proposal];
  return short ? { word: short, action: attentionWords(item).action } : KIND[kind];
}

/** Nothing begins before a plan is decided on; what is done can wait. */
const WAITS = ({ kind }: AttentionItem) => Number(kind === 'task_approval');

/** Everything that can't go on, or can't be closed, without the owner: the most urgent first. */
export function AttentionCards({ projectId, feed }: { projectId: string; feed: ConsolePayload }) {
  const { channels } = useProjectChannels(projectId);
  // A list that the feed leaves out counts as empty.
  const { asks = [], attention = [] } = feed;
  // Approvals weigh 1 and the rest 0. The sort is stable, so review, approval, failure becomes
  // approval, review, failure, and equals keep the order of the feed. toSorted works on a copy and
  // leaves the feed's own array as it was.
  const ordered = useMemo(() => attention.toSorted((a, b) => WAITS(b) - WAITS(a)), [attention]);
  // Only the task cards are held to the part in shown; the questions are all rendered.
  const [shown, end] = useScrolledTo(ordered);
  const sessions = sessionsOf(feed);
  // This return has to stay below the hooks, which React needs in the same order on every render.
  // It counts the full lists and not just the part shown.
  if (asks.length + attention.length === 0) {
    return (
      <p className="flex items-center gap-2 text-muted-foreground">
        <ClipboardCheck aria-hidden="true" className="size-4 text-faint" />
        Nothing is waiting on you.
      </p>
    );
  }
  return (
    <>
      <ul className="grid auto-rows-fr grid-cols-1 gap-2.5 min-[62rem]:grid-cols-2">
        {asks.map((ask) => (
          <QuestionCard key={ask.id} ask={ask} projectId={projectId} work={workOfAsk(ask, sessions)} />
        ))}
        {shown.map((item) => (
          <TaskCard
            key={item.id}
            item={item}
            projectId={projectId}
            channel={channels.find(({ id }) => id === item.channelId)?.name}
          />
        ))}
      </ul>
      {end}
    </>
  );
}

function QuestionCard({
  ask,
  projectId,
  work,
}: {
  ask: ConsoleAsk;
  projectId: string;
  /** What it is about. */
  work?: string;
}) {
  const { taskId, runKey } = ask;
  const { title, text } = askWords(toAgentAsk(ask)!);
  // A question outside every task can be answered where all agents are listed.
  const href = ask.href ?? (taskId ? aiTaskHref(taskId) : consoleHref(projectId, runKey));
  // A run that broke off comes in as an ask, but it takes the look and the words of a failed task:
  // "Didn't finish" and "Look into it".
  const kind = ask.type === BROKEN_OFF ? 'task_failure' : 'ask';
  const { action } = KIND[kind];
  return (
    <Frame kind={kind} place={work} title={title} text={text}>
      <Button asChild size="xs">
        <Link href={href} aria-label={`${action}: ${ask.title || title}`}>
          {action}
        </Link>
      </Button>
      <LeaveRequest ask={ask} />
    </Frame>
  );
}

function TaskCard({
  item,
  projectId,
  channel,
}: {
  item: AttentionItem;
  projectId: string;
  channel?: string;
}) {
  // While a decision is under way, deciding isn't null and both decision buttons are disabled, so
  // a plan can't be approved and declined at once. The link to the task stays usable. A failed
  // decision shows its error on the card.
  const { deciding, error, decide } = usePlanDecision(projectId);
  const { taskId, kind, canApprove } = item;
  const { word, action } = wordsOf(item);
  // Where the plan can be approved here, Approve is the main button and this link steps back to
  // the ghost style.
  const open = (
    <Button asChild size="xs" variant={canApprove ? 'ghost' : 'outline'}>
      <Link href={taskHref({ id: taskId }, projectId)} aria-label={`${action}: ${item.title}`}>
        {action}
      </Link>
    </Button>
  );
  // Approve hangs on canApprove and "Not now" on the kind, so an approval that can't be given from
  // here still offers the link and "Not now". A channel that isn't found leaves the place out. The
  // message stands in only where the summary is null or undefined.
  return (
    <Frame
      kind={kind}
      word={word}
      place={channel && `#${channel}`}
      code={item.key}
      title={item.title}
      text={item.summary ?? item.message}
      error={error}
    >
      {canApprove ? (
        <Button
          size="xs"
          aria-label={`Approve: ${item.title}`}
          disabled={deciding !== null}
          onClick={() => void decide(taskId, 'approved')}
        >
          {deciding === 'approved' ? 'Approving…' : 'Approve'}
        </Button>
      ) : null}
      {open}
      {kind === 'task_approval' ? (
        <Button
          size="xs"
          variant="ghost"
          aria-label={`Not now: ${item.title}`}
          disabled={deciding !== null}
          onClick={() => void decide(taskId, 'declined')}
        >
          Not now
        </Button>
      ) : null}
    </Frame>
  );
}

/**
 * The layout that questions and tasks share. Without a word of its own a card takes that of its
 * kind, which is how QuestionCard uses it. The rows of the grid are equally high, and the buttons
 * are pushed to the bottom so that they line up beside a longer card.
 */
function Frame({
  kind,
  word = KIND[kind].word,
  place,
  code,
  title,
  text,
  error,
  children,
}: {
  kind: keyof typeof KIND;
  word?: string;
  place?: string;
  code?: string;
  title: string;
  text?: string | null;
  error?: string | null;
  children: ReactNode;
}) {
  // Renamed with a capital because JSX takes a lowercase name for an HTML element.
  const { icon: Icon, tone } = KIND[kind];
  return (
    <li className="flex flex-col rounded-lg border bg-raised px-4 pt-3 pb-3">
      <p className="flex items-center gap-1.5 text-xs">
        <Icon aria-hidden="true" className={cn('size-3.5 shrink-0', tone)} />
        <span className={cn('shrink-0 font-medium', tone)}>{word}</span>
        {place ? <span className="truncate text-faint">{place}</span> : null}
        <span className="ml-auto shrink-0 text-faint">{code}</span>
      </p>
      <p className="mt-1.5 line-clamp-4 font-medium text-base">{title}</p>
      {text ? <p className="line-clamp-2 text-muted-foreground">{wordsOnly(text)}</p> : null}
      {error ? <ErrorNote compact className="mt-1.5" reason={error} /> : null}
      <div className="mt-auto flex items-center gap-1.5 pt-3">{children}</div>
    </li>
  );
}
