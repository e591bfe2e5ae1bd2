/*
 * Shows a project's goals as cards, of which one at a time is open, and lets them be created,
 * paused, resumed, completed and deleted. Goals holds the list and the state of its dialogs, while
 * GoalCard draws one goal and reports back through callbacks. A change is first written through
 * the functions for standing work, and then the list is loaded again. The cards therefore take
 * their status from the loaded goal and keep no copy of their own.
 */
import { Check, ExternalLink, Pause, Play, Target, Trash2 } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useState } from 'react';
import { toast } from 'sonner';
import type { GoalStatus, WorkspaceGoal } from '@/common/records/workspace-agent';
import { shortDate } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { aiTaskHref } from '@/src/components/common/page-links.pure';
import { ConfirmDialog, StatusDot, StatusPill } from '@/src/components/kit';
import { NewGoalDialog } from './new-goal-dialog';
import { deleteStandingGoal, setGoalStatus, useGoals } from './standing-work';
import {
  CardAction,
  Detail,
  PastTurns,
  RunText,
  TaskLink,
  useHasFailed,
  WorkCard,
  WorkList,
  type WorkListProps,
} from './work-list';

/**
 * Has an entry for each status that a goal can have, since GoalCard takes label, tone and dot from
 * it without a fallback. A new status needs its entry here.
 */
const STATUS = {
  active: { label: 'Active', tone: 'accent', dot: 'working' },
  paused: { label: 'Paused', tone: 'warning', dot: 'waiting' },
  completed: { label: 'Completed', tone: 'success', dot: 'success' },
} as const;

/**
 * The children are the switcher between goals and scheduled jobs, handed on to WorkList to be
 * drawn there.
 */
export function Goals({ projectId, children }: WorkListProps) {
  const { items, error, reload } = useGoals(projectId);
  // Holding one id rather than a flag in each card is what closes the former card when another is
  // opened. Choosing the open card again sets it back to null.
  const [openId, setOpenId] = useState<string | null>(null);
  const [creating, setCreating] = useState(false);
  // The whole goal is kept, not just its id, because the dialog needs its name and the deletion
  // takes the goal itself.
  const [deleting, setDeleting] = useState<WorkspaceGoal | null>(null);
  return (
    <>
      <WorkList
        switcher={children}
        items={items?.map((goal) => (
          <GoalCard
            key={goal.id}
            goal={goal}
            open={goal.id === openId}
            onOpen={() => setOpenId(goal.id === openId ? null : goal.id)}
            onChanged={reload}
            onDelete={() => setDeleting(goal)}
          />
        ))}
        error={error}
        onRetry={reload}
        create="New goal"
        onCreate={() => setCreating(true)}
        empty={{
          icon: <Target />,
          title: 'No goals yet',
          text: 'Give an agent something to work toward over days, such as more readers for your newsletter.',
        }}
      />
      {creating ? (
        <NewGoalDialog projectId={projectId} onClose={() => setCreating(false)} onCreated={reload} />
      ) : null}
      {deleting ? (
        <ConfirmDialog
          title={`Delete ${deleting.name}?`}
          description="Its agent isn’t reminded any more. The tasks that it began stay."
          action="Delete goal"
          onClose={() => setDeleting(null)}
          onConfirm={async () => {
            // Must be finished before the reload, or the list could still contain the goal. A
            // rejection isn't caught here and passes to ConfirmDialog, and the reload is skipped.
            await deleteStandingGoal(deleting);
            await reload();
            return null;
          }}
        />
      ) : null}
    </>
  );
}

/**
 * Which actions are offered depends on the status. An active goal can be paused or completed, a
 * paused one resumed or completed, and a completed one has no way back from here.
 */
function GoalCard({
  goal,
  open,
  onOpen,
  onChanged,
  onDelete,
}: {
  goal: WorkspaceGoal;
  open: boolean;
  /**
   * Toggles: the parent decides from its own state whether this opens or closes the card.
   */
  onOpen: () => void;
  /**
   * Loads the list again; the card shows a new status only once this has brought the changed goal.
   */
  onChanged: () => Promise<void>;
  /**
   * Only asks for the deletion. The goal is deleted after the parent's dialog is confirmed.
   */
  onDelete: () => void;
}) {
  const router = useRouter();
  const { name, description, status, primaryTaskId, heartbeatIntervalMinutes: minutes, history } = goal;
  const { label, tone, dot } = STATUS[status];
  // Relies on the history having its newest entry first. It is undefined for a goal without
  // heartbeats, hence the optional access to its summary further down.
  const [last] = history;
  const hasFailed = useHasFailed(last);
  // A completed goal gets no further heartbeats to put a failure right, so its last failure isn't
  // flagged. For an active or paused goal it turns the dot to failed, adds a pill and, while the
  // card is closed, shows the summary of that heartbeat.
  const isFailing = status !== 'completed' && hasFailed;
  const change = async (next: GoalStatus) => {
    // The failure is caught on this call alone, so the reload below runs in either case.
    await setGoalStatus(goal, next).catch((failure) => {
      console.error('Failed to change the goal:', failure);
      toast.error(`${name} couldn’t be changed. Try again.`);
    });
    // After a failed change this brings the card back in line with what is stored.
    await onChanged();
  };
  // The text for an empty history names the first heartbeat only while the goal is active: with an
  // interval of 45 it says "First one will fire in 45 minutes." A paused or completed goal just
  // says that there are none.
  return (
    <WorkCard
      name={name}
      open={open}
      onOpen={onOpen}
      mark={
        <>
          <StatusDot status={isFailing ? 'failed' : dot} />
          <h2 className="min-w-0 truncate font-medium">{name}</h2>
          <StatusPill label={label} tone={tone} />
          {isFailing ? <StatusPill label="Last heartbeat failed" tone="danger" /> : null}
        </>
      }
      summary={
        <>
          {description ? <p className="line-clamp-2 text-muted-foreground text-sm">{description}</p> : null}
          {primaryTaskId ? <TaskLink taskId={primaryTaskId} /> : null}
          {isFailing && !open && last?.summary ? <p className="text-danger text-sm">{last.summary}</p> : null}
        </>
      }
      facts={[
        `Every ${minutes} min`,
        plural(history.length, 'heartbeat'),
        `Created ${shortDate(goal.createdAt)}`,
      ]}
      actions={
        <>
          {status === 'active' ? (
            <CardAction title="Pause" icon={<Pause />} onClick={() => change('paused')} />
          ) : null}
          {status === 'paused' ? (
            <CardAction title="Resume" icon={<Play />} onClick={() => change('active')} />
          ) : null}
          {status !== 'completed' ? (
            <CardAction title="Mark Complete" icon={<Check />} onClick={() => change('completed')} />
          ) : null}
          {primaryTaskId ? (
            <CardAction
              title="View Task"
              icon={<ExternalLink />}
              onClick={() => router.push(aiTaskHref(primaryTaskId))}
            />
          ) : null}
          <CardAction title="Delete" icon={<Trash2 />} onClick={onDelete} />
        </>
      }
    >
      {goal.successCriteria ? (
        <Detail title="Success Criteria">
          <p className="whitespace-pre-line text-sm">{goal.successCriteria}</p>
        </Detail>
      ) : null}
      <Detail title="Agent Message">
        <RunText>{goal.agentMessage}</RunText>
      </Detail>
      <Detail title="Heartbeat History">
        {history.length === 0 ? (
          <p className="text-muted-foreground text-sm">
            {status === 'active'
              ? `No heartbeats yet. First one will fire in ${minutes} minutes.`
              : 'No heartbeats yet.'}
          </p>
        ) : (
          <PastTurns
            turns={history.map(({ id, timestamp, status: outcome, taskId, summary }) => ({
              id,
              taskId,
              time: timestamp,
              ok: outcome === 'success',
              note: summary,
            }))}
          />
        )}
      </Detail>
    </WorkCard>
  );
}
