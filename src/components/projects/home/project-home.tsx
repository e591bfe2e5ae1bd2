'use client';

import { PanelRight } from 'lucide-react';
import dynamic from 'next/dynamic';
import { useRouter } from 'next/navigation';
import { useEffect, useRef, useState } from 'react';
import { buildQuarnAppMentionValue, writeMention } from '@/common/mentions/mention-tokens.pure';
import type { AppRecord } from '@/common/records/app';
import { onNewWork } from '@/src/components/common/new-work';
import { channelGoalHref, projectHref } from '@/src/components/common/page-links.pure';
import { useRecentWork } from '@/src/components/common/recent-work';
import { ProjectSection } from '@/src/components/common/section';
import type { ComposerHandle } from '@/src/components/composer/task-composer';
import { IconButton, PageHeading, SidePane, Spinner, useResizablePane } from '@/src/components/kit';
import { ProjectComposer } from '@/src/components/projects/project-composer';
import { GoalLine } from '@/src/components/tasks/goals/goal-line';
import { isOpenGoal } from '@/src/components/tasks/goals/goal-sentences.pure';
import { useProjectGoals } from '@/src/components/tasks/goals/use-project-goals';
import { useProjectStore } from '@/src/stores/project';
import { ProjectApps } from './project-apps';
import { WorkTabs } from './work-tabs';

/**
 * The panel’s code is fetched when it is first rendered, which happens only after `beside` has
 * been set. Until then the page doesn’t pay for it, and the spinner fills the pane while the code
 * is on its way.
 */
const AppPreviewPanel = dynamic(
  () => import('@/src/components/apps/app-preview-panel').then((module) => module.AppPreviewPanel),
  { loading: () => <Spinner label="Opening…" className="p-4" /> },
);

/** Where a project begins: what it has, what its team should do next, and what needs its owner. */
export function ProjectHome({ projectId }: { projectId: string }) {
  // This may be empty, in which case the heading says `Project`.
  const name = useProjectStore((project) => project.name);
  // Only the first app matters here: the button in the heading opens `apps[0]`, and closes
  // whichever app is open by setting `beside` back to null. Without apps there is no button.
  const { apps } = useRecentWork();
  // The page reaches the composer through this handle: to greet on arrival, to focus it on new
  // work and to insert a mention when an app is pressed. It is null until the composer is mounted,
  // hence the `?.` at each use.
  const composer = useRef<ComposerHandle>(null);
  // One object serves both ends: its `containerRef` sits on the outer element, and the whole of it
  // goes to SidePane.
  const pane = useResizablePane('brimlet-home-pane');
  /** The app that runs beside the page. */
  const [beside, setBeside] = useState<string | null>(null);
  // Whoever comes here mostly wants to ask for something.
  useEffect(() => {
    // The empty dependency list makes this run on mount only. By then React has attached the refs
    // of what is rendered below.
    composer.current?.greet();
    // What `onNewWork` returns becomes the effect’s cleanup, so it has to be handed back from
    // here. The callback reads `composer.current` when it is called and so gets the handle of that
    // moment, not the one at mount.
    return onNewWork(() => composer.current?.focus());
  }, []);

  // ProjectApps gets this as `onPick`. Inside it, `name` is the app’s and hides the project’s name
  // from the component around it.
  const mention = ({ id, name, type, framework }: AppRecord) => {
    // Square brackets and parentheses are taken out of the label: `Shop [beta] (v2)` becomes `Shop
    // beta v2`. A name made of nothing else, such as `[]`, would leave no label at all and becomes
    // `app`.
    const label = name.replace(/[[\]()]/g, '').trim() || 'app';
    const value = buildQuarnAppMentionValue(id, '', type, framework ?? '');
    composer.current?.insert(writeMention({ type: 'quarn_app', label, value }));
    // A press moves the pane to this app only if it is already open; otherwise it just writes the
    // mention. The new id is also the panel’s key, so React mounts a fresh preview and keeps no
    // state of the previous app.
    if (beside) setBeside(id);
  };
  return (
    <div ref={pane.containerRef} className="flex h-full min-h-0 max-[1000px]:flex-col">
      <div className="min-h-0 min-w-0 flex-1 overflow-y-auto">
        <div className="mx-auto w-full max-w-[56rem] space-y-7 px-8 pb-12">
          <PageHeading title={name || 'Project'}>
            {apps[0] ? (
              <IconButton
                size="sm"
                label={beside ? 'Hide the app' : 'Show the app beside this page'}
                aria-pressed={beside !== null}
                onClick={() => setBeside(beside ? null : apps[0]!.id)}
                className="-mr-1.5"
              >
                <PanelRight />
              </IconButton>
            ) : null}
          </PageHeading>
          <ProjectApps projectId={projectId} onPick={mention} />
          <ProjectComposer ref={composer} projectId={projectId} />
          <Goals projectId={projectId} />
          <WorkTabs projectId={projectId} />
        </div>
      </div>
      {beside ? (
        <SidePane stacks label="The app" pane={pane}>
          <AppPreviewPanel key={beside} projectId={projectId} appId={beside} />
        </SidePane>
      ) : null}
    </div>
  );
}

/** What the project is still working towards. */
function Goals({ projectId }: { projectId: string }) {
  // A goal with a `channel_id` opens in that channel. One without has no channel to go to, so its
  // press leads to the project’s tasks.
  const router = useRouter();
  const open = useProjectGoals(projectId).filter(isOpenGoal);
  // The whole section goes, title included, when no goal is open. The hooks have to stay above
  // this return.
  if (open.length === 0) return null;
  return (
    <ProjectSection title="Goals">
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
    </ProjectSection>
  );
}
