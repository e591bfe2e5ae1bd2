'use client';

import { Check, Upload } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Platform } from '@/common/apps/builds';
import { Button, CopyButton, cn, Field, Input, Mono, SegmentedChoice } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { type InstallStep, PLATFORMS } from './publishRoutes.pure';

/** The small pieces of which the way onto phones is made. */

export function StepProgressBar({ steps, current }: { steps: readonly InstallStep[]; current: number }) {
  // The line above a step is coloured up to and including the current one. With current 1 of three
  // steps, the first two are coloured, and the second alone has the stronger text and is announced
  // as the current step.
  return (
    <ol aria-label="Steps" className="flex gap-1.5">
      {steps.map(({ id, label }, index) => (
        <li
          key={id}
          aria-current={index === current ? 'step' : undefined}
          className={cn(
            'flex-1 border-t-3 pt-1.5 text-xs',
            index <= current ? 'border-primary' : 'border-secondary',
            index === current ? 'font-medium text-foreground' : 'text-faint',
          )}
        >
          {label}
        </li>
      ))}
    </ol>
  );
}

export function PlatformToggle({
  platform,
  onChange,
}: {
  platform: Platform;
  onChange: (platform: Platform) => void;
}) {
  // Keeps no choice of its own; the owner has to pass the new platform back in for the toggle to
  // move.
  return <SegmentedChoice label="Phones" value={platform} onChange={onChange} options={PLATFORMS} />;
}

export function LabelledField({
  label,
  hint,
  value,
  onChange,
  error,
  mono = false,
  placeholder,
}: {
  label: string;
  hint?: string;
  value: string;
  onChange: (text: string) => void;
  error?: string;
  mono?: boolean;
  placeholder?: string;
}) {
  // The props from Field tie the input to its label, hint and error. They are spread first, so
  // value and onChange below win over them. Spell checking is off because IDs and versions aren't
  // words.
  return (
    <Field label={label} hint={hint} error={error}>
      {(control) => (
        <Input
          {...control}
          spellCheck={false}
          placeholder={placeholder}
          className={mono ? 'font-mono' : undefined}
          value={value}
          onChange={(event) => onChange(event.target.value)}
        />
      )}
    </Field>
  );
}

/** An address or a command to take elsewhere: one line, and a button that copies it. */
function CopyRow({ text, scrolls = false, label }: { text: string; scrolls?: boolean; label: string }) {
  // Either way the button copies the full text, even where the row cuts it short. A row that
  // scrolls keeps the text on one line and shrinks the button to its icon.
  return (
    <div className="flex min-w-0 items-center gap-2 rounded-md border bg-sunken py-1 pr-1 pl-2.5">
      <Mono
        className={cn('min-w-0 flex-1 text-xs', scrolls ? 'overflow-x-auto whitespace-nowrap' : 'truncate')}
      >
        {text}
      </Mono>
      <CopyButton text={text} iconOnly={scrolls} label={label} />
    </div>
  );
}

/**
 * The label stands above the address, which is cut off at the end when it is too long.
 */
export function CopyLinkRow({ label, url }: { label: string; url: string }) {
  return (
    <div>
      <p className="mb-1 text-faint text-xs">{label}</p>
      <CopyRow text={url} label="Copy" />
    </div>
  );
}

/**
 * Scrolls instead of cutting off, so a long command can be read to its end before it is run.
 */
export const CopyCommandRow = ({ command }: { command: string }) => (
  <CopyRow scrolls text={command} label="Copy command" />
);

/** A key that lies on this computer. Only where it lies is remembered. */
export function KeyFilePicker({
  label,
  path,
  onPick,
}: {
  label: string;
  path: string | null;
  onPick: (path: string) => void;
}) {
  // Without the desktop app there is no file dialog, and closing the dialog without a choice gives
  // no path. In both cases the earlier choice stays.
  const pick = async () => {
    const picked = await desktopApi()?.selectFile();
    if (picked?.path) onPick(picked.path);
  };
  // The path alone tells whether a key was picked; the file itself isn't opened here.
  const Icon = path ? Check : Upload;
  return (
    <Button
      variant="outline"
      className="h-auto min-h-11 w-full justify-start gap-2.5 border-dashed py-2 text-left"
      onClick={pick}
    >
      <Icon aria-hidden="true" className={path ? 'text-success' : 'text-faint'} />
      <span className="min-w-0">
        <span className="block truncate">{path ? path.split(/[\\/]/).pop() : label}</span>
        {path ? <span className="block truncate font-normal text-faint text-xs">{path}</span> : null}
      </span>
    </Button>
  );
}

export type StepState = 'done' | 'current' | 'pending';

/**
 * Typed by StepState, so a new state without its mark is a type error.
 */
const MARK: Record<StepState, string> = {
  done: 'border-transparent bg-(--bm-success-dot) text-white',
  current: 'border-primary',
  pending: 'border-input',
};

export function PublishStepRow({
  label,
  state,
  children,
}: {
  label: ReactNode;
  state: StepState;
  children?: ReactNode;
}) {
  // The mark is hidden from screen readers, so a finished step says "(done)" in hidden text.
  // Pending steps are dimmed, yet children show in whatever state the step is: the owner decides
  // when to pass them.
  return (
    <li className="flex gap-2.5">
      <span
        aria-hidden="true"
        className={cn('mt-0.5 grid size-4 shrink-0 place-items-center rounded-full border-2', MARK[state])}
      >
        {state === 'done' ? <Check className="size-2.5" strokeWidth={4} /> : null}
      </span>
      <div className="min-w-0 flex-1">
        <p className={state === 'pending' ? 'text-faint' : undefined}>
          {label}
          {state === 'done' ? <span className="sr-only"> (done)</span> : null}
        </p>
        {children ? <div className="mt-2 space-y-2">{children}</div> : null}
      </div>
    </li>
  );
}
