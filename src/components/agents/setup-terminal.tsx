'use client';

import { Play } from 'lucide-react';
import { type KeyboardEvent, type Ref, useImperativeHandle, useRef, useState } from 'react';
import { QuarnTerminal, type QuarnTerminalHandle } from '@/src/components/common/terminal-view';
import { Button, CopyButton, Kbd, Mono } from '@/src/components/kit';

export interface SetupTerminalHandle {
  /** Runs a command in the shell, which has the keyboard from then on: the tool may ask something. */
  run: (command: string) => void;
  /** Runs one that only tells something. */
  show: (command: string) => void;
}

const FOCUSABLE = 'button:not(:disabled), a[href], input:not(:disabled), textarea';

/** The shell in which an agent's own tool is installed and signed in to. */
export function SetupTerminal({ ref, className }: { ref?: Ref<SetupTerminalHandle>; className?: string }) {
  const terminal = useRef<QuarnTerminalHandle>(null);
  const place = useRef<HTMLDivElement>(null);
  const [used, setUsed] = useState(false);

  const show = (command: string) => terminal.current?.send(`${command}\r`);
  useImperativeHandle(ref, () => ({
    show,
    run: (command) => {
      show(command);
      setUsed(true);
      place.current?.querySelector('textarea')?.focus();
    },
  }));

  /** Tab belongs to the shell, so another key leads out of it. */
  const leave = (event: KeyboardEvent) => {
    if (!event.ctrlKey || event.code !== 'Backquote') return;
    event.preventDefault();
    const all = [...document.querySelectorAll<HTMLElement>(FOCUSABLE)];
    const after = all.find(
      (element) =>
        place.current!.compareDocumentPosition(element) === Node.DOCUMENT_POSITION_FOLLOWING &&
        element.offsetParent,
    );
    after?.focus();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only the way out of the shell inside
    <div ref={place} onKeyDown={leave}>
      <QuarnTerminal ref={terminal} takesFocus={used} className={className} />
      <p className="mt-1 text-faint text-xs">
        <Kbd>Ctrl</Kbd> <Kbd>`</Kbd> leaves the terminal.
      </p>
    </div>
  );
}

/** Whether Escape and clicks beside a dialog are meant for the shell in it. */
export const isInTerminal = () => Boolean(document.activeElement?.closest('.xterm'));

/** A command of an agent's own tool. It runs when the owner presses for it, and never before. */
export function SetupCommand({
  label,
  command,
  onRun,
}: {
  label?: string;
  command: string;
  onRun: (command: string) => void;
}) {
  return (
    <div>
      {label ? <p className="mb-1 text-muted-foreground text-xs">{label}</p> : null}
      <div className="flex items-center gap-1 rounded-md border bg-surface py-1 pr-1 pl-3">
        <Mono className="min-w-0 flex-1 truncate" title={command}>
          {command}
        </Mono>
        <CopyButton text={command} />
        <Button size="xs" variant="outline" aria-label={`Run ${command}`} onClick={() => onRun(command)}>
          <Play aria-hidden="true" />
          Run
        </Button>
      </div>
    </div>
  );
}
