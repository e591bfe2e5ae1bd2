'use client';

import { useRouter } from 'next/navigation';
import { useEffect, useRef } from 'react';
import type { AppRecord } from '@/common/apps/app-record';
import { buildQuarnAppMentionValue, writeMention } from '@/common/mentions/mention-tokens.pure';
import { channelGoalHref, projectHref } from '@/src/components/common/page-links.pure';
import { ProjectComposer } from '@/src/components/projects/project-composer';
import type { ComposerHandle } from '@/src/components/tasks/composer/task-composer';
import { GoalLine } from '@/src/components/tasks/goals/goal-line';
import { isOpenGoal } from '@/src/components/tasks/goals/goal-sentences.pure';
import { useProjectGoals } from '@/src/components/tasks/goals/use-project-goals';
import { useProjectStore } from '@/src/stores/project';
import { ProjectApps } from './project-apps';
import { Section } from './section';
import { WorkTabs } from './work-tabs';

/** Where a project begins: what it has, what its team should do next, and what needs its owner. */
export function ProjectHome({ projectId }: { projectId: string }) {
  const name = useProjectStore((project) => project.name);
  const composer = useRef<ComposerHandle>(null);
  // Whoever comes here mostly wants to ask for something.
  useEffect(() => composer.current?.greet(), []);

  const mention = ({ id, name, type, framework }: AppRecord) => {
    const label = (name ?? '').replace(/[[\]()]/g, '').trim() || 'app';
    const value = buildQuarnAppMentionValue(id, '', type ?? '', framework ?? '');
    composer.current?.insert(writeMention({ type: 'quarn_app', label, value }));
  };
  return (
    <div className="mx-auto w-full max-w-[56rem] space-y-7 px-8 pt-8 pb-12">
      <h1 className="truncate font-semibold text-2xl">{name || 'Project'}</h1>
      <ProjectApps projectId={projectId} onPick={mention} />
      <ProjectComposer ref={composer} projectId={projectId} />
      <Goals projectId={projectId} />
      <WorkTabs projectId={projectId} />
    </div>
  );
}

/** What the project is still working towards. */
function Goals({ projectId }: { projectId: string }) {
  const router = useRouter();
  const open = useProjectGoals(projectId).filter(isOpenGoal);
  if (open.length === 0) return null;
  return (
    <Section title="Goals">
      <div className="rounded-lg border bg-raised p-1.5">
        {open.map((goal) => (
          <GoalLine
            key={goal.id}
            goal={goal}
            onOpen={() =>
              router.push(
                goal.channel_id
                  ? channelGoalHref(projectId, goal.channel_id, goal.id)
                  : projectHref(projectId, 'tasks'),
              )
            }
          />
        ))}
      </div>
    </Section>
  );
}
