/*
 * Draws the avatar, the name and the runner of a run, with up to two lines below for its subject
 * and its headline. The two flags take lines away: compact drops the headline, and bare drops
 * both.
 */
import type { ConsoleAgent } from '@/common/daemon/console';
import { RoleAvatar } from '@/src/components/agents/role-avatar';
import { RunnerLine } from '@/src/components/conversation/thread/runner-line';
import { workerLabel } from './console.pure';

/** Who works, on what, and on whose words; `compact`: without the words; `bare`: only who. */
export function RunIdentity({
  run,
  compact = false,
  bare = false,
}: {
  run: ConsoleAgent;
  compact?: boolean;
  bare?: boolean;
}) {
  // The default covers only an undefined role and only the avatar, since workerLabel reads the run
  // itself.
  const { role = 'pm', agent, model, effort, taskTitle, channelName, headline } = run;
  // With no task and the channel 'ops', the second line reads "in #ops". A headline equal to the
  // task title is left out.
  return (
    <div className="flex min-w-0 items-center gap-3 overflow-hidden p-0.5">
      <RoleAvatar role={role} agentType={agent} />
      <div className="min-w-0">
        <p className="flex flex-wrap items-center gap-x-2 whitespace-nowrap">
          <span className="shrink-0 font-medium">{workerLabel(run)}</span>
          <RunnerLine agentType={agent} model={model} effort={effort} />
        </p>
        {!bare && (taskTitle || channelName) ? (
          <p className="truncate text-muted-foreground text-xs">
            {[taskTitle, channelName && `in #${channelName}`].filter(Boolean).join(' · ')}
          </p>
        ) : null}
        {headline && headline !== taskTitle && !compact && !bare ? (
          <p className="truncate text-muted-foreground text-xs italic">“{headline}”</p>
        ) : null}
      </div>
    </div>
  );
}
