/*
 * Draws one running session: who works, on what, for how long, and with which agent and model. The
 * session is read once at the top into a label, a subject and a runner line, and the markup leaves
 * out what turns out empty. A press on the words opens the work, and the square at the end asks
 * the caller to stop it. The row stops nothing itself; it shows the caller's progress through
 * stopping.
 */
import { ArrowUpRight, CircleCheck, Square } from 'lucide-react';
import { roleAgentName } from '@/common/agents/agent-catalogue';
import { prettyModelName } from '@/common/agents/model-names.pure';
import { workerLabel } from '@/src/components/console/console.pure';
import { type ConsoleSession, hudElapsed } from '@/src/components/console/guidance.pure';
import { cn, IconButton } from '@/src/components/kit';
import { ROW_BUTTON, RoleAgentMark, RowFrame, runnerText, type Variant } from './marks';

/** One agent at work, with a way to stop it. */
export function SessionRow({
  session,
  now,
  stopping,
  onOpen,
  onStop,
  variant = 'notch',
}: {
  session: ConsoleSession;
  now: number;
  stopping: boolean;
  onOpen: () => void;
  onStop: () => void;
  variant?: Variant;
}) {
  const { role, agent, model, effort, taskTitle, appName, channelName, headline } = session;
  // The same label names the row and the stop button, so a screen reader can tell the stop buttons
  // of several rows apart.
  const label = workerLabel(session);
  // Empty strings fall through too: a title of '' with the app 'Shop' gives 'Shop'. The check mark
  // in front shows only when the subject is a task title, and a headline that merely repeats the
  // subject is dropped.
  const about = taskTitle || appName || channelName;
  const runner = runnerText(agent, model, effort, { agent: roleAgentName, model: prettyModelName });
  // The stop button sits in the trailing slot, outside the button around the words, so stopping a
  // run doesn't open it as well.
  return (
    <RowFrame
      variant={variant}
      icon={<RoleAgentMark role={role} agent={agent} />}
      trailing={
        <IconButton
          size="xs"
          variant="outline"
          label={`Stop ${label}`}
          title="Stop this run"
          onClick={onStop}
          loading={stopping}
        >
          <Square className="size-2.5 fill-current" />
        </IconButton>
      }
    >
      <button
        type="button"
        title={`Open ${taskTitle || 'this work'}`}
        onClick={onOpen}
        className={cn(ROW_BUTTON, 'group/open')}
      >
        <span className="flex items-center gap-1 font-medium">
          {label}
          <ArrowUpRight
            aria-hidden="true"
            className="size-3.5 text-faint opacity-0 transition-opacity group-hover/open:opacity-100"
          />
          <span className="ml-auto font-normal text-faint text-xs tabular-nums">
            {hudElapsed(session.startedAt, now)}
          </span>
        </span>
        <span className="flex items-center gap-1 text-muted-foreground text-xs">
          {taskTitle ? <CircleCheck aria-hidden="true" className="size-3 shrink-0" /> : null}
          <span className="truncate">{about}</span>
        </span>
        {headline && headline !== about ? (
          <span className="mt-0.5 block truncate text-xs">{headline}</span>
        ) : null}
        {runner ? <span className="block truncate text-faint text-xs">{runner}</span> : null}
      </button>
    </RowFrame>
  );
}
