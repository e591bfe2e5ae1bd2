/*
 * Lists the scheduled jobs of a project as cards, from which they are created, edited, run,
 * switched on or off and deleted. The list component owns the jobs and knows which card is open
 * and which dialog is shown; a card gets one job and reports back through callbacks. No change is
 * made to the jobs in memory: it goes to the workspace first and the list is then read again, so
 * the cards show what is stored.
 */
import { CalendarClock, Pencil, Play, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { WorkspaceCronJob } from '@/common/records/workspace-agent';
import { agoLabel } from '@/common/text/relative-time.pure';
import { plural } from '@/common/text/title-case.pure';
import { useTick } from '@/src/components/common/use-tick';
import { ConfirmDialog, Switch, useBusy } from '@/src/components/kit';
import { CronJobDialog } from './cron-job-dialog';
import { nextTurnOf, saveStandingJob, turnLabel, useCronJobs, workspace } from './standing-work';
import {
  CardAction,
  Detail,
  PastTurns,
  RunText,
  useHasFailed,
  WorkCard,
  WorkList,
  type WorkListProps,
} from './work-list';

export function CronJobs({ projectId, children }: WorkListProps) {
  const { items, error, reload } = useCronJobs(projectId);
  // An id and not the job, since a new read may bring new objects. One value also means that at
  // most one card is open, and a click on that one closes it.
  const [openId, setOpenId] = useState<string | null>(null);
  // Null is no dialog, `new` an empty one, and a job the dialog to edit it.
  const [editing, setEditing] = useState<WorkspaceCronJob | 'new' | null>(null);
  // Holds the whole job, because the question names it.
  const [deleting, setDeleting] = useState<WorkspaceCronJob | null>(null);
  return (
    <>
      <WorkList
        switcher={children}
        items={items?.map((job) => (
          <JobCard
            key={job.id}
            job={job}
            open={job.id === openId}
            onOpen={() => setOpenId(job.id === openId ? null : job.id)}
            onChanged={reload}
            onEdit={() => setEditing(job)}
            onDelete={() => setDeleting(job)}
          />
        ))}
        error={error}
        onRetry={reload}
        create="New job"
        onCreate={() => setEditing('new')}
        empty={{
          icon: <CalendarClock />,
          title: 'No scheduled jobs yet',
          text: 'Have an agent do the same thing every hour or every day, such as sorting your downloads.',
        }}
      />
      {editing ? (
        <CronJobDialog
          projectId={projectId}
          job={editing === 'new' ? null : editing}
          onClose={() => setEditing(null)}
          onSaved={reload}
        />
      ) : null}
      {deleting ? (
        <ConfirmDialog
          title={`Delete ${deleting.name}?`}
          description="It doesn’t run any more. The tasks that it began stay."
          action="Delete job"
          onClose={() => setDeleting(null)}
          onConfirm={async () => {
            // A failure isn't caught here, unlike in the cards: it passes to the confirm dialog,
            // and the list isn't read again.
            await workspace().workspaceDeleteCronJob(projectId, deleting.id);
            await reload();
            return null;
          }}
        />
      ) : null}
    </>
  );
}

/**
 * Has no copy of the job, so after a change it shows the old values until `onChanged` has brought
 * new ones.
 */
function JobCard({
  job,
  open,
  onOpen,
  onChanged,
  onEdit,
  onDelete,
}: {
  job: WorkspaceCronJob;
  open: boolean;
  onOpen: () => void;
  onChanged: () => Promise<void>;
  onEdit: () => void;
  onDelete: () => void;
}) {
  const { id, projectId, name, enabled, intervalValue, intervalUnit, lastRunAt, runHistory } = job;
  // Turns `hours` into `hour` for "Every hour". Without a unit it is undefined, and the card says
  // that there is no valid interval.
  const unit = intervalUnit?.slice(0, -1);
  // Times are told from now, and a turn may be left out.
  const now = useTick(true, 60_000);
  // Worked out again on every render, so the tick above keeps it current. It is shown only for a
  // job that is switched on.
  const next = nextTurnOf(job);
  // Only the first entry of the history counts here; with no runs yet it is undefined.
  const hasFailed = useHasFailed(runHistory[0]);
  // Takes a call that has already begun, not a function to begin it. `failed` is a full sentence,
  // since the toast puts "Try again." after it.
  const attempt = async (act: Promise<unknown>, failed: string) => {
    // The failure ends here, so the read below happens either way.
    await act.catch((failure) => {
      console.error(failed, failure);
      toast.error(`${failed} Try again.`);
    });
    // Needed after a failure too: the switch shows the stored `enabled`, not what was clicked.
    await onChanged();
  };
  // Stays busy until both the start and the new read are done, which keeps the button disabled for
  // that time.
  const [running, runNow] = useBusy(async () => {
    await attempt(workspace().workspaceRunCronJobNow(projectId, id), `${name} couldn’t be started.`);
  });
  // The facts leave out what doesn't apply, so a job that is off has no "Next". Among the past
  // turns, every status but `failed` counts as fine, including that of a run that hasn't ended.
  return (
    <WorkCard
      name={name}
      open={open}
      onOpen={onOpen}
      mark={<h2 className="min-w-0 truncate font-medium">{name}</h2>}
      facts={[
        !unit ? 'No valid interval' : `Every ${intervalValue === 1 ? unit : plural(intervalValue, unit)}`,
        ...(enabled && next ? [`Next ${turnLabel(next)}`] : []),
        lastRunAt ? `Last run ${agoLabel(lastRunAt, now)}` : 'Not run yet',
        ...(hasFailed ? ['Failed'] : []),
      ]}
      actions={
        <>
          <Switch
            aria-label={`Switch ${name} on`}
            className="mr-1.5"
            checked={enabled}
            onCheckedChange={(on) =>
              attempt(saveStandingJob(projectId, { ...job, enabled: on }), `${name} couldn’t be changed.`)
            }
          />
          <CardAction title="Run now" icon={<Play />} disabled={running} onClick={runNow} />
          <CardAction title="Edit" icon={<Pencil />} onClick={onEdit} />
          <CardAction title="Delete" icon={<Trash2 />} onClick={onDelete} />
        </>
      }
    >
      <Detail title="Instructions">
        <RunText>{job.agentMessage}</RunText>
      </Detail>
      <Detail title="Runs">
        {runHistory.length === 0 ? (
          <p className="text-muted-foreground text-sm">It hasn’t been its turn yet.</p>
        ) : (
          <PastTurns
            turns={runHistory.map(({ id: run, startedAt, status, taskId, error }) => ({
              id: run,
              taskId,
              time: startedAt,
              ok: status !== 'failed',
              note: error,
            }))}
          />
        )}
      </Detail>
    </WorkCard>
  );
}
