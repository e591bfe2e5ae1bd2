'use client';

import { useState } from 'react';
import { Button, cn } from '@/src/components/kit';
import { useWrite, type WriteReply } from './use-write';
import { WriteProblemNote } from './write-problem-note';

export interface RecordAction {
  /**
   * Has to be unique within the row: it is the React key, and it decides which button shows the
   * spinner.
   */
  key: string;
  label: string;
  variant?: 'primary' | 'danger';
  run: () => Promise<WriteReply>;
}

/** Named things to do with one record, one at a time. */
export function BusinessActionRow({
  actions,
  onDone,
  className,
}: {
  actions: readonly RecordAction[];
  onDone: () => void;
  className?: string;
}) {
  const { busy, problem, write } = useWrite();
  const [running, setRunning] = useState('');
  // The label completes the failure text, so it should read as a verb: “Archive” gives “Failed to
  // archive.” `onDone` is called only if the write succeeded; otherwise the problem appears below
  // the buttons.
  const press = async ({ key, label, run }: RecordAction) => {
    setRunning(key);
    if (await write(run, `Failed to ${label.toLowerCase()}.`)) onDone();
  };
  // One `busy` disables all buttons, so no second action starts meanwhile. `running` keeps the
  // last key afterwards, which is why the spinner asks for `busy` too.
  return (
    <div className={cn('space-y-1', className)}>
      <div className="flex gap-1.5">
        {actions.map((action) => (
          <Button
            key={action.key}
            size="xs"
            variant={action.variant === 'primary' ? 'default' : 'outline'}
            className={action.variant === 'danger' ? 'border-danger/40 text-danger hover:text-danger' : ''}
            disabled={busy}
            onClick={() => void press(action)}
            loading={busy && running === action.key}
          >
            {action.label}
          </Button>
        ))}
      </div>
      <WriteProblemNote problem={problem} />
    </div>
  );
}
