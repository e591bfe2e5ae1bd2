'use client';

import { type ReactNode, useId, useRef, useState } from 'react';
import { emailProblem } from '@/common/text/email-address.pure';
import { Button, Modal, unreadableField } from '@/src/components/kit';
import type { WriteProblem } from './use-write';
import { WriteProblemNote } from './write-problem-note';

const datesAndAddressesIn = (form: HTMLElement) =>
  form.querySelectorAll<HTMLInputElement>('[type^=date], [type=email], [inputmode=email]');

const WRONG = '[aria-invalid=true]';
const WATCHED = `${WRONG}, [aria-required=true]`;

const nameOf = ({ labels, ariaLabel }: HTMLInputElement) =>
  labels?.[0]?.textContent || ariaLabel || 'A field';

function valueProblem(field: HTMLInputElement): string | null {
  if (!field.type.startsWith('date')) return emailProblem(field.value);
  // Browsers take "26" and "20265" for years, too.
  return /^[1-9]\d{3}-/.test(field.value) ? null : `“${nameOf(field)}” needs a year of four digits.`;
}

/**
 * What is wrong with the first field that can't be read, which is focused. `stored`: dates and addresses that stood there
 * before. Whoever changes something else needn't mend them.
 */
export function readingProblem(form: HTMLElement, stored: readonly string[] = []): string | undefined {
  for (const field of datesAndAddressesIn(form)) {
    const isNew = field.value.trim() && !stored.includes(field.value);
    const wrong = isNew && valueProblem(field);
    if (!wrong) continue;
    field.focus();
    return wrong;
  }
  const field = unreadableField(form);
  if (!field) return;
  field.focus();
  return `“${nameOf(field)}” isn’t complete. Fill it in, or clear it.`;
}

/** The frame of everything that is filled in and saved here. Enter saves, and what stands in the way is said beside the buttons. */
export function EditorDialog({
  title,
  about,
  description,
  width,
  busy,
  locked = busy,
  incomplete = false,
  problem,
  submitLabel,
  onSubmit,
  onClose,
  onCancel,
  children,
}: {
  title: ReactNode;
  /** The id of what is edited, where others may look the same. */
  about?: string;
  description?: ReactNode;
  width?: 'narrow' | 'normal' | 'wide';
  /** It is being saved. */
  busy: boolean;
  /** It can't be closed now. */
  locked?: boolean;
  /** What is filled in can't be saved yet. */
  incomplete?: boolean;
  problem: WriteProblem | null;
  submitLabel: string;
  onSubmit: () => void;
  onClose: () => void;
  /** Empties what outlasts the dialog and the application. Without it, the texts alone are kept for the next time. */
  onCancel?: () => void;
  children: ReactNode;
}) {
  const form = useId();
  const [filled, setFilled] = useState(false);
  const [unread, setUnread] = useState<string>();
  /** What was wrong before the last change, which may have mended it. */
  const [before, setBefore] = useState<WriteProblem | null>(null);
  const stored = useRef<string[]>(null);
  return (
    <Modal
      title={title}
      about={about}
      description={description}
      width={width}
      busy={locked}
      filled={filled}
      forgets={onCancel !== undefined}
      lasts={onCancel !== undefined}
      onClose={onClose}
      footer={
        <>
          <div className="mr-auto min-w-0">
            <WriteProblemNote problem={unread ? { reason: unread } : problem === before ? null : problem} />
          </div>
          <Button
            size="sm"
            variant="ghost"
            disabled={locked}
            onClick={() => {
              onCancel?.();
              onClose();
            }}
          >
            Cancel
          </Button>
          <Button size="sm" type="submit" form={form} disabled={incomplete} loading={busy}>
            {submitLabel}
          </Button>
        </>
      }
    >
      <form
        id={form}
        ref={(shown) => {
          // Of a new record nothing is stored: what stands there was left half done.
          if (shown && !onCancel)
            stored.current ??= [...datesAndAddressesIn(shown)].map(({ value }) => value);
        }}
        noValidate
        onChange={() => {
          setFilled(true);
          setUnread(undefined);
          setBefore(problem);
        }}
        onSubmit={(event) => {
          event.preventDefault();
          // Forms of dialogs above this one are inside it for React.
          event.stopPropagation();
          if (busy || incomplete) return;
          const found = readingProblem(event.currentTarget, stored.current ?? []);
          setUnread(found);
          if (found) return;
          const fields = event.currentTarget.querySelectorAll<HTMLInputElement>(WATCHED);
          // It may lie above what is shown.
          [...fields].find((field) => field.matches(WRONG) || !field.value.trim())?.focus();
          onSubmit();
        }}
      >
        {children}
      </form>
    </Modal>
  );
}
