'use client';

import { Play, Square } from 'lucide-react';
import type { EvalRun } from '@/common/apps/agent-shape';
import { to } from '@/common/daemon/routes';
import { timeAgo } from '@/common/text/relative-time.pure';
import { stripAnsi } from '@/common/text/terminal-text.pure';
import { Button, ErrorNote, InlineStatus, useTry } from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * The pace while tests run. At rest it is ten times slower, 15 seconds, which still notices a run
 * that this button didn't start.
 */
const LIVE_MS = 1_500;

/** Runs the tests of an agent app on this computer, and shows what they print. */
export function AgentTestRun({ appId }: { appId: string }) {
  // One address for all three: reading gives the state of the run, POST starts it and DELETE stops
  // it.
  const path = to('/apps/:appId/evals/run', { appId });
  const call = useQuarnAction();
  const { data: run, reload } = useQuarnFetch(path, {
    refreshMs: (last) => (last?.running ? LIVE_MS : 10 * LIVE_MS),
  });
  // Whether it starts or stops depends on the last state read, the same one that the button's
  // label comes from. The result is null on success, otherwise the text shown as the problem.
  const [busy, toggle, problem] = useTry('Test run', async () => {
    const reply = await (run?.running ? call({ path, method: 'DELETE' }) : call({ path, method: 'POST' }));
    // Runs after a failure too. Without it, the button could keep its old label for up to 15
    // seconds, until the next slow read.
    reload();
    return reply.ok ? null : reply.error.message || 'The tests couldn’t be started. Try again.';
  });
  // Until there is a state, it isn't known whether the button should say run or stop, so nothing
  // is drawn.
  if (!run) return null;
  const { running, startedAt } = run;
  // Trimmed after the colour codes are gone, so output of nothing but codes and blank lines
  // doesn't open an empty box.
  const output = stripAnsi(run.output).trim();
  return (
    <div className="space-y-2">
      <div className="flex items-center gap-3">
        <Button size="sm" variant="outline" disabled={busy} onClick={toggle}>
          {running ? <Square aria-hidden="true" /> : <Play aria-hidden="true" />}
          {running ? 'Stop' : startedAt ? 'Run again' : 'Run the tests'}
        </Button>
        {startedAt ? <InlineStatus live {...outcomeOf(run)} /> : null}
      </div>
      {problem ? <ErrorNote reason={problem} /> : null}
      {output ? (
        // Reversed, so that its end is in sight: that is where the result stands.
        <div className="flex max-h-60 flex-col-reverse overflow-auto rounded-md bg-sunken px-3 py-2">
          <pre className="whitespace-pre-wrap break-words font-mono text-xs">{output}</pre>
        </div>
      ) : null}
    </div>
  );
}

/**
 * Running is checked first, so an exit code matters only for a run that has ended. Then 0 is a
 * pass, null is an end without a result, and any other code, such as 1, is a failure. It is called
 * only when there is a start time, which the detail needs.
 */
function outcomeOf({ running, exitCode, startedAt }: EvalRun) {
  if (running) return { status: 'working', label: 'Running…' } as const;
  const detail = `started ${timeAgo(startedAt)}`;
  if (exitCode === 0) return { status: 'success', label: 'All of them passed', detail } as const;
  return exitCode === null
    ? ({ status: 'idle', label: 'Ended without a result', detail } as const)
    : ({ status: 'failed', label: 'Not all of them passed', detail } as const);
}
