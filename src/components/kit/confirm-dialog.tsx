'use client';

import type { ReactNode } from 'react';
import { messageOf } from '@/common/text/error-message.pure';
import { Button } from './button';
import { ErrorNote } from './error-note';
import { Modal } from './modal';
import { Spinner } from './spinner';
import { useTry } from './use-try';

/** Asks before something that can't be taken back. It stays open, with the reason, when that fails. */
export function ConfirmDialog({
  title,
  description,
  action,
  harmless = false,
  disabled = false,
  onConfirm,
  onClose,
  children,
}: {
  title: string;
  description?: ReactNode;
  /** What the button says that does it. */
  action: string;
  /** It can be taken back. */
  harmless?: boolean;
  disabled?: boolean;
  /** Why it failed, which may also be thrown; null when it is done. */
  onConfirm: () => Promise<string | null>;
  onClose: () => void;
  children?: ReactNode;
}) {
  const [busy, confirm, error] = useTry(title, async () => {
    const failure = await onConfirm().catch(messageOf);
    if (failure !== null) return failure || 'It couldn’t be done. Try again.';
    onClose();
  });
  return (
    <Modal
      title={title}
      description={description}
      width="narrow"
      busy={busy}
      forgets
      onClose={onClose}
      footer={
        <>
          <Button data-first size="sm" variant="ghost" disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            size="sm"
            variant={harmless ? 'default' : 'destructive'}
            disabled={disabled}
            // Disabled in earnest, it would lose the focus that it needs again when this fails.
            aria-disabled={busy || undefined}
            onClick={busy ? undefined : confirm}
          >
            {busy ? <Spinner className="text-inherit" /> : null}
            {action}
          </Button>
        </>
      }
    >
      {children}
      {error ? <ErrorNote className="mt-3" reason={error} /> : null}
    </Modal>
  );
}
