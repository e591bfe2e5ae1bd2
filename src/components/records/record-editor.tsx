'use client';

import { useRef } from 'react';
import { useDialogChanges } from '@/src/components/common/use-changes';
import { useIsHere } from '@/src/components/kit';
import { textForm } from './cell-format.pure';
import { EditorDialog } from './editor-dialog';
import {
  type BusinessRecord,
  type FieldSpec,
  initialRecordValues,
  recordBody,
  shownFields,
  type Values,
  valuesProblem,
} from './record-body.pure';
import { RecordFields } from './record-fields';
import { useWrite, type WriteReply } from './use-write';

/** Creates or changes one record from the list of its fields. */
export function BusinessRecordEditor({
  draft,
  title,
  fields,
  existing,
  start = null,
  onSubmit,
  onClose,
  onDone,
  submitLabel,
}: {
  /** What a new record is kept as until it is sent. */
  draft: string;
  title: string;
  fields: readonly FieldSpec[];
  existing: BusinessRecord | null;
  /** What stands in a new one from the beginning. */
  start?: BusinessRecord | null;
  /** `before`: what was changed, as it stood when somebody began with it. */
  onSubmit: (body: BusinessRecord, before: Values) => Promise<WriteReply>;
  onClose: () => void;
  onDone: () => void;
  submitLabel?: string;
}) {
  const shown = shownFields(fields, existing);
  const initial = initialRecordValues(shown, existing ?? start);
  const { shown: values, set, forget, clear } = useDialogChanges(existing ? null : draft, initial);
  const { busy, problem, write, refuse } = useWrite();
  const isHere = useIsHere();
  const before = useRef<Values>({});
  const change = (key: string, value: string) => {
    if (values[key] === initial[key]) before.current = { ...before.current, [key]: initial[key] ?? '' };
    set({ [key]: value });
  };
  const save = async () => {
    const wrong = valuesProblem(shown, values, existing);
    if (wrong) return refuse(wrong);
    const done = await write(
      () => onSubmit(recordBody(shown, values, existing), before.current),
      existing ? 'Failed to save changes.' : 'Failed to create record.',
    );
    if (!done) return;
    onDone();
    // Closed while it was being saved: another dialog may be open by now.
    if (!isHere()) return forget();
    clear?.();
    onClose();
  };
  return (
    <EditorDialog
      title={title}
      about={textForm(existing?.id)}
      busy={busy}
      locked={false}
      // A record of nothing would only stand in the list without a name.
      incomplete={!existing && shown.every(({ key }) => !values[key]?.trim() || values[key] === initial[key])}
      problem={problem}
      submitLabel={submitLabel ?? (existing ? 'Save changes' : 'Create')}
      onSubmit={save}
      onClose={onClose}
      onCancel={clear}
    >
      {shown.length > 0 ? (
        <RecordFields fields={shown} values={values} onChange={change} />
      ) : (
        <p className="text-muted-foreground">No editable fields.</p>
      )}
    </EditorDialog>
  );
}
