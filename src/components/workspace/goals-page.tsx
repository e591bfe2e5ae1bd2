'use client';

import { useViewInAddress } from '@/src/components/common/view-in-address';
import { PageHeading, SegmentedTabs } from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import { CronJobs } from './cron-jobs';
import { Goals } from './goals';
import { WorkspaceGate } from './workspace-gate';

/**
 * The values must match the names given to useViewInAddress and the keys of ABOUT. A further view
 * needs an entry in each of these and a list of its own in GoalsPage.
 */
const VIEWS = [
  { value: 'goals', label: 'Goals' },
  { value: 'jobs', label: 'Scheduled jobs' },
] as const;
const ABOUT = {
  goals: 'An agent keeps at these until they are reached, reminded while Brimlet is open.',
  jobs: 'An agent does these again and again, at fixed times while Brimlet is open.',
};

/** The standing work of the open project. */
export function GoalsPage() {
  // The id is also the key of the list below, so opening another project mounts a fresh list. An
  // opened card or a dialog of the former project doesn't carry over.
  const projectId = useProjectStore(({ id }) => id);
  const [view, setView] = useViewInAddress(['goals', 'jobs']);
  // Both lists take the same props, with the switcher as their children, so one element can stand
  // for either.
  const List = view === 'goals' ? Goals : CronJobs;
  return (
    <WorkspaceGate>
      <div className="h-full overflow-y-auto">
        <div className="mx-auto max-w-3xl space-y-5 px-8 pb-16 max-[1000px]:px-4">
          <PageHeading title="Goals and schedules" description={ABOUT[view]} />
          <List key={projectId} projectId={projectId}>
            <SegmentedTabs label="Kind of work" value={view} onChange={setView} options={VIEWS} />
          </List>
        </div>
      </div>
    </WorkspaceGate>
  );
}
