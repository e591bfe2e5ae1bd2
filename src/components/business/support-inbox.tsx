'use client';

import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { SupportThread } from '@/common/records/commerce';
import { Button, Card, Field, Input } from '@/src/components/kit';
import { BusinessActionRow, type RecordAction } from '@/src/components/records/action-row';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import { BusinessRecordList, type ColumnSpec } from '@/src/components/records/record-list';
import { statusColumn } from '@/src/components/records/status-badge';
import { usePage, useRecords } from '@/src/components/records/use-records';
import type { WriteReply } from '@/src/components/records/use-write';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/**
 * An empty subject gets the placeholder as well as a missing one, so the heading and the button's
 * label always have words.
 */
const subjectOf = ({ subject }: SupportThread) => subject || '(no subject)';

/** What customers have asked. Each thread is given to somebody, and closed once it is settled. */
export function SupportInbox({ projectId }: { projectId: string }) {
  const { all, reading, reload } = useRecords(
    projectId && to('/projects/:projectId/support/conversations', { projectId }),
    SupportThread,
  );
  const page = usePage(all);
  // Holds the row as it was when Manage was pressed, not a live view of it: a reload of the list
  // does not change this copy.
  const [managed, setManaged] = useState<SupportThread | null>(null);
  const columns: ColumnSpec<SupportThread>[] = [
    { key: 'subject', label: 'Subject / customer', render: (thread) => <Subject thread={thread} /> },
    statusColumn(),
    { key: 'assigned_to' },
    { key: 'updated_at' },
    {
      key: 'manage',
      label: '',
      width: 90,
      render: (thread) => (
        <Button
          size="xs"
          variant="outline"
          aria-label={`Manage ${subjectOf(thread)}`}
          onClick={() => setManaged(thread)}
        >
          Manage
        </Button>
      ),
    },
  ];
  return (
    <div className="flex min-h-0 flex-col gap-4">
      <BusinessRecordList
        {...reading}
        {...page}
        title="Support inbox"
        columns={columns}
        rowId={({ id }) => id}
        emptyText="No support threads yet."
      />
      {managed ? (
        <ThreadPanel
          key={managed.id}
          projectId={projectId}
          thread={managed}
          onDone={() => setManaged(null)}
          onChanged={() => {
            // The panel closes along with the reload because its copy of the thread would go on
            // showing the old status and assignee.
            reload();
            setManaged(null);
          }}
        />
      ) : null}
    </div>
  );
}

function Subject({ thread }: { thread: SupportThread }) {
  const { customer_id } = thread;
  return (
    <div className="min-w-0 max-[1000px]:max-w-52">
      <p title={subjectOf(thread)} className="truncate font-medium">
        {subjectOf(thread)}
      </p>
      <p title={customer_id ?? ''} className="truncate text-faint text-xs">
        {customer_id || '—'}
      </p>
    </div>
  );
}

function ThreadPanel({
  projectId,
  thread,
  onDone,
  onChanged,
}: {
  projectId: string;
  thread: SupportThread;
  onDone: () => void;
  onChanged: () => void;
}) {
  const call = useQuarnAction();
  const { id, status, assigned_to } = thread;
  /** Waits for the answer to "to whom?"; an empty one when that was closed. */
  const [asking, setAsking] = useState<((assignee: string) => void) | null>(null);
  // The verb is the last part of the path, here `assign` or `close`. Closing sends no body.
  const post = (verb: string, body?: Record<string, unknown>) => {
    const names = { projectId, recordId: id, verb };
    const path = to('/projects/:projectId/support/conversations/:recordId/:verb', names);
    return call({ path, method: 'POST', body });
  };

  // Runs as an action but stops halfway for an answer: it opens the dialog, waits until that calls
  // back, and only then posts. The action row gets a single reply for the whole exchange.
  const assign = async (): Promise<WriteReply> => {
    // The promise's resolver itself is kept in state, and AssigneeDialog calls it. The extra arrow
    // is needed because a state setter runs a function it is given: passed bare, `answer` would be
    // called at once with the old state, null, and the action would end as cancelled.
    const assignee = await new Promise<string>((answer) => setAsking(() => answer));
    // Takes the dialog away before the request starts, which is why that dialog needs neither a
    // busy state nor a problem to show.
    setAsking(null);
    // An empty answer comes from closing the dialog or from submitting an empty field. Neither
    // sends a request; both give a failed reply in the usual shape.
    return assignee
      ? post('assign', { assigned_to: assignee })
      : { ok: false, error: { message: 'Assign cancelled.' } };
  };
  const actions: RecordAction[] = [{ key: 'assign', label: 'Assign', run: assign }];
  // A closed thread can still be assigned, but is not offered Close again. A missing status counts
  // as not closed.
  if (status !== 'closed')
    actions.push({ key: 'close', label: 'Close', variant: 'danger', run: () => post('close') });
  return (
    <Card role="region" aria-label={subjectOf(thread)} className="shrink-0 space-y-3 p-4">
      <div className="flex items-start gap-4">
        <div className="min-w-0 flex-1">
          <h3 className="truncate font-medium text-base">{subjectOf(thread)}</h3>
          <p className="text-muted-foreground">
            Status: {status || '—'} · Assigned to: {assigned_to || 'unassigned'}
          </p>
        </div>
        <Button size="sm" variant="ghost" onClick={onDone}>
          Done
        </Button>
      </div>
      <BusinessActionRow actions={actions} onDone={onChanged} />
      {asking ? <AssigneeDialog thread={thread} onAnswer={asking} /> : null}
    </Card>
  );
}

function AssigneeDialog({
  thread: { id, assigned_to },
  onAnswer,
}: {
  thread: SupportThread;
  /**
   * Gets the entered id on submit and an empty string on close. Behind it is a promise's resolver,
   * so a second call would change nothing.
   */
  onAnswer: (assignee: string) => void;
}) {
  // Starts from the present assignee, or empty when there is none. The dialog is mounted anew for
  // each question, so text from a cancelled one does not come back.
  const [assignee, setAssignee] = useState(assigned_to ?? '');
  return (
    <EditorDialog
      title="Assign thread"
      about={id}
      width="narrow"
      busy={false}
      problem={null}
      submitLabel="Assign"
      onSubmit={() => onAnswer(assignee)}
      onClose={() => onAnswer('')}
    >
      <Field label="Assign this thread to (user or agent id):">
        {(control) => (
          <Input {...control} value={assignee} onChange={({ target }) => setAssignee(target.value)} />
        )}
      </Field>
    </EditorDialog>
  );
}
