'use client';

import {
  type Ref,
  useCallback,
  useEffect,
  useEffectEvent,
  useImperativeHandle,
  useRef,
  useState,
} from 'react';
import { messageOf } from '@/common/text/error-message.pure';
import { Button, cn, ErrorNote, Spinner } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { closeTerminal, openTerminal, watchTerminal } from './terminal-sessions';
import { TerminalView } from './terminal-view';

export interface QuarnTerminalHandle {
  /** Types a text into the shell, as the user would; a carriage return at its end runs it. */
  send: (text: string) => void;
}

/** A panel with a shell of its own that knows the agent tools and `brimlet`. The shell ends with the panel. */
export function QuarnTerminal({
  ref,
  folder = '',
  onData,
  takesFocus,
  className,
}: {
  ref?: Ref<QuarnTerminalHandle>;
  /** Where the shell starts; the home folder unless given. */
  folder?: string;
  onData?: (text: string) => void;
  takesFocus?: boolean;
  className?: string;
}) {
  const [id, setId] = useState<string>();
  const [ended, setEnded] = useState(false);
  const [problem, setProblem] = useState<string>();
  const [attempt, setAttempt] = useState(0);
  const again = useCallback(() => setAttempt((count) => count + 1), []);
  // What is sent while the shell still starts.
  const waiting = useRef('');
  const heard = useEffectEvent((text: string) => onData?.(text));

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt is a shell of its own
  useEffect(() => {
    let current = true;
    let started: string | undefined;
    let stopWatching = () => {};
    setId(undefined);
    setEnded(false);
    setProblem(undefined);
    openTerminal(folder, { injectBrimletPath: true }).then(
      (terminal) => {
        if (!current) return closeTerminal(terminal.id);
        started = terminal.id;
        stopWatching = watchTerminal(started, {
          onData: (text) => heard(text),
          onExit: () => setEnded(true),
        });
        setId(started);
        if (waiting.current) type(started, waiting.current);
        waiting.current = '';
      },
      (error) => current && setProblem(messageOf(error)),
    );
    return () => {
      current = false;
      stopWatching();
      if (started) closeTerminal(started);
    };
  }, [folder, attempt]);

  useImperativeHandle(
    ref,
    () => ({
      send: (text) => {
        if (id && !ended) return type(id, text);
        waiting.current += text;
        if (ended || problem) again();
      },
    }),
    [id, ended, problem, again],
  );

  return (
    <div
      className={cn('relative h-64 overflow-hidden rounded-lg border border-border bg-[#0a0a0a]', className)}
    >
      {problem ? (
        <ErrorNote reason={problem} onRetry={again} className="m-3 bg-surface" />
      ) : id ? (
        <TerminalView key={id} id={id} active takesFocus={takesFocus} />
      ) : (
        <Spinner className="m-4" />
      )}
      {ended ? (
        <Button size="xs" variant="outline" className="absolute right-3 bottom-3" onClick={again}>
          New shell
        </Button>
      ) : null}
    </div>
  );
}

/** A shell that has ended meanwhile shows that itself. */
const type = (id: string, text: string) =>
  void desktopApi()
    ?.terminalWrite(id, text)
    .catch(() => {});
