'use client';

import { Plus, X } from 'lucide-react';
import { useState } from 'react';
import type { NewColumn } from '@/common/apps/project-database.pure';
import { to } from '@/common/daemon/routes';
import {
  FIRST_COLUMNS,
  holdsTime,
  isValidTable,
  nameOf,
  TYPE_CHOICES,
} from '@/src/components/cloud/table-schema.pure';
import { useDialogChanges } from '@/src/components/common/use-changes';
import { Button, Checkbox, Field, IconButton, Input, Select } from '@/src/components/kit';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import { useWrite } from '@/src/components/records/use-write';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** Columns are told apart by a number: their names are still being typed. */
const BLANK = { name: '', columns: FIRST_COLUMNS.map((column, key) => ({ key, column })) };

/**
 * Each added column starts from this same object. That works because edits copy a column instead
 * of writing to it, so the blank stays blank.
 */
const ADDED: NewColumn = { name: '', type: 'text', nullable: true, primary_key: false };

/**
 * Collects a table's name and columns and creates it with one request. The lines for the columns
 * hold nothing themselves: their edits come back here as partial changes and are merged by key.
 */
export function CreateTableDialog({
  projectId,
  onClose,
  onDone,
}: {
  projectId: string;
  onClose: () => void;
  /**
   * Gets the name under which the table was created, and is called only after success.
   */
  onDone: (name: string) => void;
}) {
  const call = useQuarnAction();
  const { busy, problem, write } = useWrite();
  // The changes are filed under a name with the project's id in it, so drafts for two projects
  // don't mix. `BLANK` is what is shown as long as nothing was changed.
  const { shown, set, clear } = useDialogChanges(`new table ${projectId}`, BLANK);
  const { name, columns } = shown;
  /** Whoever has asked for a column names it next. */
  const [added, setAdded] = useState<number>();
  // The keys serve only this form. The check and the request both take the columns without them.
  const plain = columns.map(({ column }) => column);
  // Replaces one column and keeps the rest as the same objects. It goes by key and not by name, as
  // two columns may both be unnamed for a while.
  const change = (key: number, next: Partial<NewColumn>) =>
    set({
      columns: columns.map((one) => (one.key === key ? { key, column: { ...one.column, ...next } } : one)),
    });
  // New columns go to the end, so the last key is the highest and one more is free. With keys 0, 1
  // and 2, removing 1 leaves 2 as the last, and the next column gets 3.
  const add = () => {
    const key = (columns.at(-1)?.key ?? 0) + 1;
    // Marks the line that takes the focus when it first appears. It starts undefined, so opening
    // the dialog puts the focus on no column.
    setAdded(key);
    set({ columns: [...columns, { key, column: ADDED }] });
  };
  const create = async () => {
    const path = to('/projects/:projectId/db/tables', { projectId });
    const send = () => call({ path, method: 'POST', body: { name, columns: plain } });
    // After a failure the draft is kept and the dialog stays as it is.
    if (!(await write(send, 'Could not create this table.'))) return;
    // The draft is dropped before `onDone`, so the next new table doesn't begin with the columns
    // of this one.
    clear?.();
    onDone(name);
  };
  return (
    <EditorDialog
      title="Create a new table"
      width="wide"
      busy={busy}
      incomplete={!isValidTable(name, plain)}
      problem={problem}
      submitLabel="Create table"
      onSubmit={create}
      onClose={onClose}
      onCancel={clear}
    >
      <Field label="Table name" className="max-w-xs">
        {(control) => (
          <Input
            {...control}
            placeholder="customers"
            value={name}
            onChange={({ target }) => set({ name: nameOf(target.value) })}
          />
        )}
      </Field>
      <div className="mt-5 mb-2 flex items-end gap-4">
        <div className="flex-1">
          <h3 className="font-medium text-sm">Columns</h3>
          <p className="text-faint text-xs">
            UUID primary keys are generated automatically. New tables have row-level security enabled.
          </p>
        </div>
        <Button size="sm" variant="outline" onClick={add}>
          <Plus aria-hidden="true" />
          Add column
        </Button>
      </div>
      <ul className="divide-y rounded-lg border bg-surface">
        {columns.map(({ key, column }, at) => (
          <ColumnLine
            key={key}
            column={column}
            isNew={key === added}
            label={column.name || `column ${at + 1}`}
            onChange={(next) => change(key, next)}
            onRemove={
              columns.length > 1 ? () => set({ columns: columns.filter((one) => one.key !== key) }) : null
            }
          />
        ))}
      </ul>
    </EditorDialog>
  );
}

/**
 * One column's inputs. Ticking Primary also sends `nullable: false`, and Nullable is locked as
 * long as Primary is ticked. Unticking changes only `primary_key`: a column that was nullable
 * before comes out of tick and untick as not nullable.
 */
function ColumnLine({
  column: { name, type, nullable, primary_key, default_kind },
  isNew,
  label,
  onChange,
  onRemove,
}: {
  column: NewColumn;
  isNew: boolean;
  /**
   * Names the inputs for screen readers. It is the column's name, or its place while that is
   * empty: the third line is "column 3".
   */
  label: string;
  onChange: (next: Partial<NewColumn>) => void;
  /**
   * Null when this is the only column left, which disables the button: a table keeps at least one
   * column.
   */
  onRemove: (() => void) | null;
}) {
  return (
    <li className="grid grid-cols-[1fr_12rem_auto_auto_auto] items-center gap-x-4 gap-y-1.5 px-3 py-2">
      <Input
        autoFocus={isNew}
        aria-label={`Name of ${label}`}
        placeholder="column_name"
        className="font-mono text-xs"
        value={name}
        onChange={({ target }) => onChange({ name: nameOf(target.value) })}
      />
      <Select
        aria-label={`Type of ${label}`}
        value={type}
        options={TYPE_CHOICES}
        onChange={(next) => onChange({ type: next as NewColumn['type'] })}
      />
      <Tick
        label="Nullable"
        checked={nullable}
        disabled={primary_key}
        onChange={(next) => onChange({ nullable: next })}
      />
      <Tick
        label="Primary"
        checked={primary_key}
        onChange={(next) => onChange(next ? { primary_key: true, nullable: false } : { primary_key: false })}
      />
      <IconButton
        size="xs"
        title="Remove column"
        label={`Remove ${label}`}
        disabled={!onRemove}
        onClick={onRemove ?? undefined}
      >
        <X aria-hidden="true" />
      </IconButton>
      {holdsTime(type) ? (
        <div className="col-start-2 col-end-6">
          <Tick
            label="Default to the current time"
            checked={default_kind === 'now'}
            onChange={(next) => onChange({ default_kind: next ? 'now' : 'none' })}
          />
        </div>
      ) : null}
    </li>
  );
}

/**
 * A checkbox with its text inside the same label, so clicking the text ticks it too. The callback
 * always gets a plain boolean, since any value other than true is passed on as false.
 */
function Tick({
  label,
  checked,
  disabled,
  onChange,
}: {
  label: string;
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
}) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the box inside is its control
    <label className="flex items-center gap-2 whitespace-nowrap text-muted-foreground text-sm">
      <Checkbox checked={checked} disabled={disabled} onCheckedChange={(next) => onChange(next === true)} />
      {label}
    </label>
  );
}
