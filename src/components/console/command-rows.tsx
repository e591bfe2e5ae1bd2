'use client';

import { type ReactNode, type RefObject, useEffect } from 'react';
import type { CommandActivity, ConsoleAsk, ConsolePayload, HandoverItem } from '@/common/daemon/console';
import { useFirstRows } from '@/src/components/kit';
import { AskAnswerCard } from './ask-answer-card';
import { type ConsoleSession, recentHandovers, type WorkPlace, workOfAsk } from './guidance.pure';
import { ActiveTaskRow } from './rows/active-task-row';
import { ActivityRow } from './rows/activity-row';
import { AskRow } from './rows/ask-row';
import { HandoverRow } from './rows/handover-row';
import { SectionLabel, type Variant } from './rows/marks';
import { SessionRow } from './rows/session-row';
import { TaskAttentionRow } from './rows/task-attention-row';

/**
 * The background list is cut here with no row for the rest, unlike the attention and active task
 * lists, which can show more.
 */
const MOST_ACTIVITIES = 5;
/**
 * The step for both lists that grow on demand. Each has its own useFirstRows call, so showing more
 * of one leaves the other as it is.
 */
const STEP = 30;
/**
 * One array for all renders: a literal `[]` in its place would be a new value each time while
 * there is no data. Having no elements, it fits a list of any row type.
 */
const NONE: readonly never[] = [];

/** What the project's team does and needs, in the order in which it matters to the owner. */
export function CommandRows({
  projectId,
  data,
  sessions,
  now,
  reload,
  routing,
  stopping,
  onStop,
  onOpenAsk,
  onOpenWork,
  onOpenActivity,
  onPreview,
  answering,
  decisions,
  surface,
  variant = 'notch',
}: {
  projectId: string;
  /**
   * Null while nothing has been read. The groups fed by it then stay hidden, but "Working now" can
   * show already, as the sessions come separately.
   */
  data: ConsolePayload | null;
  /**
   * Besides filling "Working now", these let an ask find the work it belongs to and are handed to
   * each active task row.
   */
  sessions: ConsoleSession[];
  now: number;
  /**
   * Given to the rows as onAnswered or onChanged. The lists come from `data` alone, so a row goes
   * away only when newer data arrives.
   */
  reload: () => void;
  /** The task to which the way is being made. */
  routing: string | null;
  /** The run that is being stopped. */
  stopping: string | null;
  onStop: (session: ConsoleSession) => void;
  onOpenAsk: (ask: ConsoleAsk) => void;
  /**
   * Takes sessions as they are. Tasks and handovers carry their name as `title`, so it is copied
   * to `taskTitle` before they are passed on.
   */
  onOpenWork: (work: WorkPlace) => void;
  /**
   * Offered only for an activity with a task or an app; the others get no onOpen, as there is no
   * place to go to.
   */
  onOpenActivity: (activity: CommandActivity) => void;
  onPreview: (item: HandoverItem) => void;
  /** The question that is answered in its place. */
  answering?: string | null;
  /** More that waits for the owner, ahead of the rest. */
  decisions?: ReactNode;
  surface?: string;
  /**
   * Reaches the headings and the rows, but not the question that is answered in its place.
   */
  variant?: Variant;
}) {
  // Filtered before the group is drawn, so that the heading goes too when no handover counts as
  // recent any more.
  const handedOver = recentHandovers(data?.handedOver ?? [], now);
  // Counts the whole lists, not the rows now visible. `decisions` is judged apart, by truthiness:
  // a caller with nothing to decide must pass null or undefined, because an element that renders
  // nothing still counts as true and would leave a bare heading.
  const waiting = (data?.asks.length ?? 0) + (data?.attention.length ?? 0);
  // The hook has to run on every render, so missing data is replaced by an empty list instead of
  // returning early. The second value is drawn right after the rows.
  const [attention, moreAttention] = useFirstRows(data?.attention ?? NONE, STEP);
  const [activeTasks, moreTasks] = useFirstRows(data?.activeTasks ?? NONE, STEP);
  return (
    <>
      <Group title="Needs you" shown={waiting > 0 || Boolean(decisions)} variant={variant}>
        {decisions}
        {data?.asks.map((ask) =>
          ask.id === answering ? (
            <AskAnswerCard
              key={ask.id}
              projectId={projectId}
              ask={ask}
              onAnswered={reload}
              className="rounded-lg border"
              takesFocus
            />
          ) : (
            <AskRow
              key={ask.id}
              ask={ask}
              work={workOfAsk(ask, sessions)}
              surface={surface}
              variant={variant}
              onAnswered={reload}
              onOpen={() => onOpenAsk(ask)}
            />
          ),
        )}
        {attention.map((item) => (
          <TaskAttentionRow
            key={item.id}
            item={item}
            projectId={projectId}
            surface={surface}
            variant={variant}
            onChanged={reload}
            routing={routing === item.taskId}
            onOpen={() => onOpenWork({ ...item, taskTitle: item.title })}
          />
        ))}
        {moreAttention}
      </Group>
      <Group title="Working now" shown={sessions.length > 0} variant={variant}>
        {sessions.map((session) => (
          <SessionRow
            key={session.runKey}
            session={session}
            now={now}
            variant={variant}
            stopping={stopping === session.runKey}
            onOpen={() => onOpenWork(session)}
            onStop={() => onStop(session)}
          />
        ))}
      </Group>
      <Group title="In the background" shown={Boolean(data?.activities.length)} variant={variant}>
        {data?.activities.slice(0, MOST_ACTIVITIES).map((activity) => (
          <ActivityRow
            key={activity.id}
            activity={activity}
            variant={variant}
            onOpen={activity.taskId || activity.appId ? () => onOpenActivity(activity) : undefined}
          />
        ))}
      </Group>
      <Group title="Under way" shown={Boolean(data?.activeTasks.length)} variant={variant}>
        {activeTasks.map((task) => (
          <ActiveTaskRow
            key={task.taskId}
            task={task}
            sessions={sessions}
            projectId={projectId}
            variant={variant}
            canContinue
            onChanged={reload}
            routing={routing === task.taskId}
            onOpen={() => onOpenWork({ ...task, taskTitle: task.title })}
          />
        ))}
        {moreTasks}
      </Group>
      <Group title="Handed over" shown={handedOver.length > 0} variant={variant}>
        {handedOver.map((item) => (
          <HandoverRow
            key={item.taskId}
            item={item}
            now={now}
            variant={variant}
            onPreview={() => onPreview(item)}
            onOpen={() => onOpenWork({ ...item, taskTitle: item.title })}
          />
        ))}
      </Group>
    </>
  );
}

/**
 * A heading with its rows, or nothing. The caller builds the children either way, but they are
 * mounted only while `shown` is true, so state kept inside a row is lost when its group hides.
 */
function Group({
  title,
  shown,
  variant,
  children,
}: {
  title: string;
  shown: boolean;
  variant: Variant;
  children: ReactNode;
}) {
  // Without this an empty group would leave a labelled region with no content for screen readers.
  if (!shown) return null;
  return (
    <section aria-label={title} className="space-y-1">
      <SectionLabel variant={variant}>{title}</SectionLabel>
      {children}
    </section>
  );
}

/** What was pressed may be gone with its row; the keyboard then goes on from the list. */
export function useFocusAfterRows(list: RefObject<HTMLElement | null>, data: ConsolePayload | null): void {
  // biome-ignore lint/correctness/useExhaustiveDependencies: rows come and go with the data
  useEffect(() => {
    // When a focused element is removed, the browser puts the focus back on the body. Testing for
    // that leaves the focus alone when it is on something else, such as a field being typed in.
    // The list element must be focusable for this to work, and preventScroll keeps the reading
    // position.
    if (document.activeElement === document.body) list.current?.focus({ preventScroll: true });
  }, [data]);
}
