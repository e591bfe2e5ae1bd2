'use client';

import { useRouter } from 'next/navigation';
import { useState } from 'react';
import type { Goal } from '@/common/records/goal';
import { channelTaskHref, entityHref } from '@/src/components/common/page-links.pure';
import { GoalCard } from '@/src/components/tasks/goals/goal-card';
import { ProgressRing } from '@/src/components/tasks/goals/goal-line';
import { goalSentence, goalsOfChannel } from '@/src/components/tasks/goals/goal-sentences.pure';
import { useProjectGoals } from '@/src/components/tasks/goals/use-project-goals';

/** The goals of a channel. They show beside the talk when one was asked for, or at a press. */
export function useChannelGoals(projectId: string, channelId: string, askedFor?: string) {
  const [open, setOpen] = useState(askedFor !== undefined);
  // Checks of what was asked for announce themselves only to who reads live.
  const list = goalsOfChannel(useProjectGoals(projectId), channelId, askedFor);
  return { list, shown: open && list.length > 0, toggle: () => setOpen(!open) };
}

/** Where the first goal of a channel stands, in a line. */
export function GoalStanding({ goals: [goal, ...more], named }: { goals: readonly Goal[]; named: boolean }) {
  if (!goal) return null;
  return (
    <span className="ml-2 flex min-w-0 shrink-[4] items-center gap-2 text-muted-foreground text-xs">
      <ProgressRing goal={goal} />
      <span className="truncate" title={goal.title}>
        {named ? <span className="mr-2 font-medium text-foreground">{goal.title}</span> : null}
        {goalSentence(goal)}
      </span>
      {more.length > 0 ? (
        <span className="shrink-0 text-faint" title={more.map(({ title }) => title).join('\n')}>
          +{more.length}
        </span>
      ) : null}
    </span>
  );
}

export function ChannelGoals({
  projectId,
  channelId,
  goals,
  cwd,
  onAsk,
}: {
  projectId: string;
  channelId: string;
  goals: readonly Goal[];
  cwd: string | null;
  /** Says something to the team; missing while it answers. */
  onAsk?: (text: string) => unknown;
}) {
  const router = useRouter();
  return (
    <div className="h-full space-y-3 overflow-y-auto p-3">
      {goals.map((goal) => (
        <GoalCard
          key={goal.id}
          projectId={projectId}
          goal={goal}
          cwd={cwd}
          onStartPart={onAsk && ((part) => onAsk(`Go on with “${goal.title}”: start the part “${part}”.`))}
          onOpenEntity={(type, id) => router.push(entityHref(projectId, type, id))}
          onOpenTask={(taskId) => router.push(channelTaskHref(projectId, channelId, taskId))}
        />
      ))}
    </div>
  );
}
