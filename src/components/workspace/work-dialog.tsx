/*
 * Wraps the caller's fields in a modal form with one submit button and runs the caller's save
 * behind it. The dialog closes only once `onSubmit` has resolved. A failure is logged and shown in
 * words below the fields, with the dialog still open. Passing `onCancel` also turns on the modal's
 * `forgets` and `lasts`.
 */
import { type ReactNode, useId } from 'react';
import { messageOf } from '@/common/text/error-message.pure';
import { Button, ErrorNote, Form, Modal, useTry } from '@/src/components/kit';

/** A form for a piece of standing work. What was typed stays when it can't be saved. */
export function WorkDialog({
  title,
  description,
  action,
  ready,
  onSubmit,
  onClose,
  onCancel,
  children,
}: {
  title: string;
  description: string;
  action: string;
  ready: boolean;
  onSubmit: () => Promise<void>;
  onClose: () => void;
  /** Empties what outlasts the dialog and the application. */
  onCancel?: () => void;
  children: ReactNode;
}) {
  // The button is handed to the modal's action slot, outside the form element, so it submits
  // through this id.
  const form = useId();
  const [busy, submit, error] = useTry(title, async () => {
    if (!ready || busy) return;
    try {
      await onSubmit();
      onClose();
    } catch (failure) {
      console.error(`${title}:`, failure);
      return `It couldn’t be saved. ${messageOf(failure)}`;
    }
  });
  return (
    <Modal
      title={title}
      description={description}
      busy={busy}
      forgets={onCancel !== undefined}
      lasts={onCancel !== undefined}
      onClose={onClose}
      onCancel={onCancel}
      action={
        <Button type="submit" form={form} size="sm" disabled={!ready} loading={busy}>
          {action}
        </Button>
      }
    >
      <Form id={form} onSubmit={submit} className="space-y-4">
        {children}
        {error ? <ErrorNote reason={error} /> : null}
      </Form>
    </Modal>
  );
}
