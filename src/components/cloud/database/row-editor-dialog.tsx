'use client';

import { type KeyboardEvent, useState } from 'react';
import { to } from '@/common/daemon/routes';
import type { TableColumn } from '@/common/records/database';
import { allOf } from '@/common/text/title-case.pure';
import {
  datesLeftOut,
  formColumns,
  refusalInWords,
  rowIdOf,
  type TableRow,
  type TableViewMode,
  tableColumnLabel,
  typedChanges,
  typedProblem,
  typedValues,
} from '@/src/components/cloud/table-schema.pure';
import { ErrorNote, Field, Input, Textarea } from '@/src/components/kit';
import { EditorDialog } from '@/src/components/records/editor-dialog';
import { useWrite } from '@/src/components/records/use-write';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** What the database takes, where nobody could guess it. */
const FORMS: Partial<Record<string, string>> = { boolean: 'true or false' };

/** Enter sends the form from a text that looks like any short field, and begins the next line of a longer one. */
const hasOneLine = (field: HTMLElement) =>
  field.clientHeight < 2 * Number.parseFloat(getComputedStyle(field).lineHeight);

/** Adds a row, or changes what differs in one. */
export function RowEditorDialog({
  projectId,
  table,
  columns,
  mode,
  existing,
  onClose,
  onDone,
}: {
  projectId: string;
  table: string;
  columns: readonly TableColumn[];
  mode: TableViewMode;
  /**
   * null means that a row is added. This one value decides the columns offered, the first values,
   * the wording and the placeholders.
   */
  existing: TableRow | null;
  onClose: () => void;
  /**
   * Called before onClose, and only after a write that succeeded.
   */
  onDone: () => void;
}) {
  const call = useQuarnAction();
  const { busy, problem, write, refuse } = useWrite();
  // The form's columns depend on the view mode and on whether a row is added. Checking, sending
  // and the wording of refusals all use this same list.
  const shown = formColumns(columns, mode, existing === null);
  // Date columns that this form doesn't offer, as labels for the hint below the fields.
  const leftOut = datesLeftOut(columns, shown).map((column) => tableColumnLabel(column, mode));
  // Computed once, when the dialog opens. Columns that are read again meanwhile don't overwrite
  // what was typed, and a column without a value here is shown as empty.
  const [values, setValues] = useState(() => typedValues(shown, existing));
  const id = existing ? rowIdOf(existing) : undefined;
  // send decides between adding and changing by the id alone, so an existing row without one would
  // be taken for a new row. The form is therefore declared incomplete and says why.
  const isLost = existing !== null && id === undefined;
  const save = async () => {
    // Checked before anything is sent. A wrong value ends here as the dialog's problem, and the
    // typed text stays.
    const wrong = typedProblem(shown, values, existing, mode);
    if (wrong) return refuse(wrong);
    const body = { data: typedChanges(shown, values, existing) };
    const add = () =>
      call({
        path: to('/projects/:projectId/db/tables/:table/record', { projectId, table }),
        method: 'POST',
        body,
      });
    const change = (row: string) =>
      call({
        path: to('/projects/:projectId/db/tables/:table/record/:row', { projectId, table, row }),
        method: 'PATCH',
        body,
      });
    // Puts the database's refusal into words that fit the labels of the form. Only the message is
    // replaced; the rest of the reply is passed on as it came, so write still sees a failed reply.
    const send = async () => {
      const reply = await (id === undefined ? add() : change(id));
      if (reply.ok) return reply;
      return {
        ...reply,
        error: { ...reply.error, message: refusalInWords(reply.error.message, shown, mode) },
      };
    };
    const done = await write(send, existing ? 'Failed to update row.' : 'Failed to insert row.');
    // After a failure the dialog stays open with all values, so the user can correct them and send
    // again.
    if (!done) return;
    onDone();
    onClose();
  };
  return (
    <EditorDialog
      title={existing ? `Edit ${table}` : `Add to ${table}`}
      about={id}
      busy={busy}
      incomplete={isLost}
      problem={problem}
      submitLabel={existing ? 'Save changes' : 'Add'}
      onSubmit={save}
      onClose={onClose}
    >
      {isLost ? <ErrorNote className="mb-3" reason="This row has no id, so it can't be edited." /> : null}
      {shown.length === 0 ? <p className="text-muted-foreground">No editable fields.</p> : null}
      <div className="space-y-3">
        {shown.map((column) => {
          const { column_name: name, data_type: type, column_default: given } = column;
          // A field of one line would lose the others.
          const isLong = /^json|^text$/.test(type ?? '') || values[name]?.includes('\n');
          // jsonb and text get the long field, whatever they hold. varchar gets the short one,
          // unless its value has a line break.
          const Control = isLong ? Textarea : Input;
          return (
            <Field
              key={name}
              label={
                <>
                  {tableColumnLabel(column, mode)}{' '}
                  {mode === 'advanced' ? (
                    <span className="ml-1 font-normal text-faint text-xs">{type}</span>
                  ) : null}
                </>
              }
            >
              {(control) => (
                <Control
                  {...control}
                  {...(isLong ? { rows: 1, className: 'min-h-8 max-h-60 overflow-y-auto' } : {})}
                  value={values[name] ?? ''}
                  placeholder={!existing && given ? `default: ${given}` : FORMS[type ?? '']}
                  disabled={busy}
                  onKeyDown={(event: KeyboardEvent<HTMLInputElement | HTMLTextAreaElement>) => {
                    const { key, ctrlKey, metaKey, shiftKey, nativeEvent, currentTarget } = event;
                    // An Enter that only completes a composed character, as in Japanese input,
                    // must not send the form.
                    if (key !== 'Enter' || nativeEvent.isComposing) return;
                    // Together with Shift it begins another line.
                    const sends = isLong && !shiftKey && hasOneLine(currentTarget);
                    // Plain Enter sends from a long field that is still one line high. In a short
                    // field it is left to the browser. With Ctrl or Meta it sends from both, even
                    // together with Shift.
                    if (!sends && !ctrlKey && !metaKey) return;
                    // Otherwise the key would also do its usual work, such as adding a line break
                    // to the text being sent.
                    event.preventDefault();
                    // Unlike submit(), this validates and raises the submit event, so the key
                    // takes the same way as the button.
                    currentTarget.form?.requestSubmit();
                  }}
                  onChange={({ target }: { target: { value: string } }) =>
                    setValues((known) => ({ ...known, [name]: target.value }))
                  }
                />
              )}
            </Field>
          );
        })}
      </div>
      {leftOut.length > 0 ? (
        <p className="mt-3 text-faint text-xs">{allOf(leftOut)} can be filled in under “Advanced”.</p>
      ) : null}
    </EditorDialog>
  );
}
