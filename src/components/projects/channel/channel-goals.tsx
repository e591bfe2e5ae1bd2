'use client';

import { useRouter } from 'next/navigation';
import { useState } from 'react';
import { plural } from '@/common/text/title-case.pure';
import { channelTaskHref } from '@/src/components/common/page-links.pure';
import { GoalCard } from '@/src/components/tasks/goals/goal-card';
import { ProgressRing } from '@/src/components/tasks/goals/goal-line';
import {
  type Goal,
  goalSentence,
  goalsOfChannel,
  isOpenGoal,
} from '@/src/components/tasks/goals/goal-sentences.pure';
import { useProjectGoals } from '@/src/components/tasks/goals/use-project-goals';

interface Place {
  projectId: string;
  channelId: string;
}

/** In such a window the talk has the room to itself until the goal is asked for. */
const NARROW = 1000;

/** The goals of a channel, and whether they show beside the talk: at first those that are still worked for. */
export function useChannelGoals({ projectId, channelId }: Place) {
  const list = goalsOfChannel(useProjectGoals(projectId), channelId);
  const [roomy] = useState(() => typeof window !== 'undefined' && window.innerWidth >= NARROW);
  const [chosen, setChosen] = useState<boolean | null>(null);
  const shown = list.length > 0 && (chosen ?? (roomy && list.some(isOpenGoal)));
  return { list, shown, toggle: () => setChosen(!shown) };
}

/** Where the goals of a channel stand, in a line. */
export function GoalStanding({ goals, named }: { goals: readonly Goal[]; named: boolean }) {
  const [goal, ...more] = goals;
  if (!goal) return null;
  return (
    <span className="ml-2 flex min-w-0 shrink-[4] items-center gap-2 text-muted-foreground text-xs">
      {more.length > 0 ? (
        plural(goals.length, 'goal')
      ) : (
        <>
          <ProgressRing goal={goal} />
          <span className="truncate" title={goal.title}>
            {named ? <span className="mr-2 font-medium text-foreground">{goal.title}</span> : null}
            {goalSentence(goal)}
          </span>
        </>
      )}
    </span>
  );
}

/** The goals with their parts, kept up to date for as long as they show. */
export function ChannelGoals({ projectId, channelId, cwd }: Place & { cwd: string | null }) {
  const router = useRouter();
  return (
    <div className="h-full space-y-3 overflow-y-auto p-3">
      {goalsOfChannel(useProjectGoals(projectId, true), channelId).map((goal) => (
        <GoalCard
          key={goal.id}
          goal={goal}
          cwd={cwd}
          onOpenTask={(taskId) => router.push(channelTaskHref(projectId, channelId, taskId))}
        />
      ))}
    </div>
  );
}
