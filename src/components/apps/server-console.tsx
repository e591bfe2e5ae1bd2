'use client';

import { Play, Square } from 'lucide-react';
import { stripStepAnsi } from '@/common/text/terminal-text.pure';
import { useLogEnd } from '@/src/components/common/use-log-end';
import { Button, ErrorNote, InlineStatus, Spinner } from '@/src/components/kit';

/** What an app's own server on this computer prints, and the way to start and stop it. */
export function ServerConsole({
  running,
  starting,
  isElsewhere = false,
  output,
  error,
  onStart,
  onStop,
}: {
  /**
   * In the status line this wins over `starting`: with both true the label says "Running".
   */
  running: boolean;
  /**
   * While this is true and `running` is false, a spinner stands where the Start button would be,
   * so a second press isn't possible.
   */
  starting: boolean;
  /** It runs in somebody's terminal, where its output goes. */
  isElsewhere?: boolean;
  /** As it was printed. */
  output: string;
  /**
   * Null and an empty string both show no note. Line breaks are kept, so a message that quotes a
   * server's last lines stays readable.
   */
  error: string | null;
  /**
   * Without it a stopped server has no Start button.
   */
  onStart?: () => void;
  /**
   * Without it a running server has no Stop button. A console that gets neither handler only shows
   * what was printed.
   */
  onStop?: () => void;
}) {
  // Trimming decides what the box shows: output made only of line breaks becomes an empty string,
  // and the grey hint appears in place of a blank box. Spaces at the beginning are kept.
  const text = stripStepAnsi(output).trimEnd();
  // What the hook returns is spread onto the `pre` ahead of the attributes written there, so those
  // win where both set the same one.
  const end = useLogEnd<HTMLPreElement>(text);
  return (
    <section aria-label="Server" className="flex h-full min-h-48 flex-col gap-2">
      <div className="flex h-7 shrink-0 items-center gap-2">
        <InlineStatus
          live
          status={running ? 'success' : starting ? 'working' : 'idle'}
          label={running ? 'Running' : starting ? 'Starting…' : 'Not running'}
        />
        <span className="flex-1" />
        {running && onStop ? (
          <Button size="xs" variant="outline" onClick={onStop}>
            <Square aria-hidden="true" />
            Stop
          </Button>
        ) : starting ? (
          <Spinner />
        ) : !running && onStart ? (
          <Button size="xs" variant="outline" onClick={onStart}>
            <Play aria-hidden="true" />
            Start
          </Button>
        ) : null}
      </div>
      {error ? <ErrorNote className="shrink-0 whitespace-pre-wrap" reason={error} /> : null}
      <pre
        {...end}
        role="log"
        // What machines print is read by whoever goes there.
        aria-live="off"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it
        tabIndex={0}
        aria-label="What it printed"
        className="bm-focus min-h-0 flex-1 overflow-y-auto whitespace-pre-wrap break-words rounded-lg border bg-[#0a0a0a] px-3 py-2.5 font-mono text-[#d4d4d4] text-xs leading-relaxed"
      >
        {text || (
          <span className="text-[#8a8a8a]">
            {isElsewhere
              ? 'It was started by an agent or in a terminal, so what it says doesn’t show here.'
              : running || starting
                ? 'Waiting for output…'
                : 'Nothing running. Start it to see what it says.'}
          </span>
        )}
      </pre>
      <p className="shrink-0 text-faint text-xs">
        Your service, running on this computer. Green means it started and is answering — the text is what it
        printed while doing it.
      </p>
    </section>
  );
}
