/*
 * Records runs of jobs, each stored under its user and marked with the device that reported it.
 * `add` inserts a run, `change` moves it along, and `reconcile` closes what a device still has as
 * running. The times of start and end come from the store's clock, and the statuses in `OVER`
 * decide when a run has ended.
 */
import { JobRun as JobRunRecord } from '@/common/records/job-run';
import { text } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { conflict } from '@/stand-ins/cloud/failure';
import { fieldsOf, only, readChanges, readNew } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { JobRunRow } from '@/stand-ins/cloud/rows';

/** What runs on the user's computers, so that a restart can tell what it interrupted. */

const OVER = ['completed', 'failed', 'interrupted'];

const JOB = {
  ...fieldsOf(JobRunRecord, {
    runKey: { required: true },
    status: { initial: 'queued' },
    startedAt: 'ours',
    endedAt: 'ours',
  }),
  project_id: text(),
};
/**
 * The run key, the project and what the run is about stay as `add` recorded them.
 */
const CHANGES = only(JOB, 'status', 'error', 'opts_snapshot');

function add(call: CloudCall) {
  const { store, user, device } = call;
  const fields = readNew(JOB, call.body);
  const { run_key } = fields;
  // A key is unique per device and not per user, so two computers of one user can each record a
  // run with the same key.
  if (store.first('job_run', { under: user.id, where: { run_key, device_id: device.id } }))
    throw conflict('This run is already recorded for this computer.');
  const started_at = store.now();
  // A run may be reported only once it is over; it then gets the same time as start and end.
  const ended_at = OVER.includes(fields.status) ? started_at : null;
  // The subject of the run decides first, then the body, then the caller's own project.
  // `projectOf` gives undefined when no subject has a place, which lets `??` move on.
  const project_id = projectOf(call, fields) ?? fields.project_id ?? call.who.project;
  return created(
    store.insert('job_run', user.id, {
      ...fields,
      project_id,
      device_id: device.id,
      started_at,
      ended_at,
    }),
  );
}

/** Of what the run is about, whichever project is open meanwhile. */
const projectOf = ({ store }: CloudCall, { conversation_id, task_id, web_app_id }: Partial<JobRunRow>) =>
  [conversation_id, task_id, web_app_id].map((id) => id && store.place(id)?.project).find(Boolean);

function list(call: CloudCall) {
  const { device, user } = call.who;
  // A caller without a device gets an empty list and no error.
  if (!device) return [];
  const where = {
    run_key: call.asked('runKey'),
    device_id: call.asked('own') === '1' ? device.id : undefined,
  };
  return call.store.list('job_run', { under: user.id, where, order: 'started_at desc', ...call.window(200) });
}

const current = (call: CloudCall) => call.need('job_run', call.param('run'));

function change(call: CloudCall) {
  // The stored status is needed to tell whether this change ends the run: from running to
  // completed sets `ended_at`, from completed to failed leaves the first time alone.
  const run = current(call);
  const changes = readChanges(CHANGES, call.body);
  // The end of a run is never cleared: one that is taken up again keeps when it first ended.
  const ends = OVER.includes(changes.status ?? '') && !OVER.includes(run.status);
  return call.store.change('job_run', run.id, { ...changes, ...(ends && { ended_at: call.store.now() }) });
}

function reconcile(call: CloudCall) {
  const { store, user, device } = call;
  // Only running rows of this device are closed; queued ones stay as they are. A repeated call
  // finds nothing more to close and reports 0.
  const open = store.list('job_run', { under: user.id, where: { device_id: device.id, status: 'running' } });
  for (const { id } of open) store.change('job_run', id, { status: 'interrupted', ended_at: store.now() });
  return { reconciled: open.length };
}

export const cloudJobRunRoutes: CloudRoutes = {
  'POST /job-runs': add,
  'GET /job-runs': list,
  'GET /job-runs/:run': current,
  'PATCH /job-runs/:run': change,
  'POST /job-runs/reconcile': reconcile,
};
