'use client';

import { type ReactNode, useState } from 'react';
import { isRecord, parseExactly } from '@/common/daemon/json.pure';
import { withChanges } from '@/common/daemon/json-changes.pure';
import { to } from '@/common/daemon/routes';
import type { Schema } from '@/common/records/schema';
import { ConfirmDialog } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';
import { BusinessActionRow } from './action-row';
import type { BusinessRecord, FieldSpec, Values } from './record-body.pure';
import { BusinessRecordEditor } from './record-editor';
import { BusinessRecordList, type ColumnSpec } from './record-list';
import { type RecordList, saveRecord, usePage, useRecords } from './use-records';
import { APPROVAL_NOTE, type WriteReply, writeProblemOf } from './use-write';

export type StoredRecord = BusinessRecord & { id: string };

/** Something the cloud can do with a record by itself, under this name. */
interface RecordVerb {
  verb: string;
  label: string;
  variant?: 'primary' | 'danger';
}

/** Everything that tells one kind of business record from another. */
export interface BusinessRecordKind<Row extends StoredRecord = StoredRecord> {
  /** What one of them is. */
  reads: Schema<Row>;
  path: RecordList;
  title: string;
  columns: readonly ColumnSpec<Row>[];
  emptyText: string;
  addLabel?: string;
  /** For the editor that is made from fields. */
  fields?: readonly FieldSpec[];
  editorTitle?: (row: Row | null) => string;
  /** The record as its fields show it, and what is done with their values before they are sent. */
  toForm?: (row: Row) => BusinessRecord;
  toSend?: (
    body: BusinessRecord,
    submit: (body: BusinessRecord) => Promise<WriteReply>,
  ) => Promise<WriteReply>;
  /** The question before one is deleted; without it none can be. */
  deleteQuestion?: (row: Row) => string;
  verbs?: { width: number; of: (row: Row) => readonly RecordVerb[] };
}

/** A kind of business record as a page: its table, its editor, and what can be done with one of them. */
export function RecordTab<Row extends StoredRecord>({
  projectId,
  kind,
  start,
  editor,
}: {
  projectId: string;
  kind: BusinessRecordKind<Row>;
  /** What stands in a new one from the beginning. */
  start?: BusinessRecord;
  /** For records that hold more than fields. */
  editor?: (row: Row | null, events: { onClose: () => void; onSaved: () => void }) => ReactNode;
}) {
  const call = useQuarnAction();
  const { all, reading, reload } = useRecords(
    projectId && to(`/projects/:projectId/${kind.path}`, { projectId }),
    kind.reads,
  );
  const page = usePage(all);
  const [open, setOpen] = useState<{ row: Row | null } | null>(null);
  const [asked, setAsked] = useState<Row | null>(null);
  const { addLabel, deleteQuestion, toSend = (body, submit) => submit(body), verbs } = kind;
  const act = (recordId: string, verb: string) => {
    const path = to(`/projects/:projectId/${kind.path}/:recordId/:verb`, { projectId, recordId, verb });
    return call({ path, method: 'POST' });
  };
  const close = () => setOpen(null);
  // Others may change it while it is being edited.
  const edited = open?.row && (all.find(({ id }) => id === open.row?.id) ?? open.row);
  const save = (row: Row | null) => (body: BusinessRecord, before: Values) =>
    toSend(body, (record) => {
      // A field with parts is sent whole: what others have changed in it meanwhile stays.
      const joined = Object.entries(record).map(([key, value]) => [
        key,
        isRecord(value) ? withChanges(edited?.[key], parseExactly(before[key] ?? ''), value) : value,
      ]);
      return saveRecord(projectId, kind.path, row?.id, Object.fromEntries(joined));
    });

  const columns: ColumnSpec<Row>[] = [...kind.columns];
  if (verbs) {
    columns.push({
      key: 'actions',
      label: '',
      width: verbs.width,
      render: (row) => (
        <BusinessActionRow
          actions={verbs.of(row).map(({ verb, ...look }) => ({
            ...look,
            key: verb,
            run: () => act(row.id, verb),
          }))}
          onDone={reload}
        />
      ),
    });
  }
  return (
    <>
      <BusinessRecordList
        {...reading}
        {...page}
        title={kind.title}
        columns={columns}
        rowId={({ id }) => id}
        emptyText={kind.emptyText}
        addLabel={addLabel}
        onAdd={addLabel ? () => setOpen({ row: null }) : undefined}
        onEdit={addLabel ? (row) => setOpen({ row }) : undefined}
        onDelete={deleteQuestion ? setAsked : undefined}
      />
      {open && editor ? editor(edited ?? null, { onClose: close, onSaved: reload }) : null}
      {open && !editor ? (
        <BusinessRecordEditor
          draft={`new ${kind.path} ${projectId}`}
          title={kind.editorTitle?.(open.row) ?? kind.title}
          fields={kind.fields ?? []}
          start={start}
          existing={edited ? (kind.toForm?.(edited) ?? edited) : null}
          onSubmit={save(open.row)}
          onClose={close}
          onDone={reload}
        />
      ) : null}
      {asked && deleteQuestion ? (
        <ConfirmDialog
          title={deleteQuestion(asked)}
          description="This cannot be undone."
          action="Delete"
          onClose={() => setAsked(null)}
          onConfirm={async () => {
            const path = to(`/projects/:projectId/${kind.path}/:recordId`, { projectId, recordId: asked.id });
            const reply = await call({ path, method: 'DELETE' });
            const problem = writeProblemOf(reply, 'It couldn’t be deleted. Try again.');
            if (problem) return 'reason' in problem ? problem.reason : APPROVAL_NOTE;
            reload();
            return null;
          }}
        />
      ) : null}
    </>
  );
}
