'use client';

import { ConfirmDialog, ErrorNote, SegmentedTabs, Spinner, StatusDot } from '@/src/components/kit';
import { HistoryTab } from './history-tab';
import { ResultsTab } from './results-tab';
import { RunTab } from './run-tab';
import { type Analysis, type AnalysisTab, useAnalysis } from './use-analysis';
import { WorkflowsTab } from './workflows-tab';

/**
 * The values are what the panel compares with to pick a tab, so a new entry here also needs its
 * own branch there.
 */
const TABS: readonly { value: AnalysisTab; label: string }[] = [
  { value: 'run', label: 'Run' },
  { value: 'results', label: 'Results' },
  { value: 'history', label: 'History' },
  { value: 'workflows', label: 'Workflow' },
];

/** Makes an app's scripts a recipe that its owner runs with the files of the day. */
export function AnalysisPanel({ appId }: { appId: string }) {
  // One analysis object serves all the tabs. The panel mounts only the tab on show, so whatever
  // must outlast a switch of tabs has to live in this object and not in a tab's own state.
  const analysis = useAnalysis(appId);
  const { tab, setTab } = analysis;
  // Results needs the history only while there is no run to show. With one at hand, it is drawn
  // even if the history couldn't be read.
  const showsRuns = tab === 'history' || (tab === 'results' && !analysis.shownRun);
  // True while the first read is under way and also after it failed; Unread tells the two apart.
  // Once there is data, a reload doesn't hide the tab.
  const isUnread = showsRuns && !analysis.history.data;
  return (
    <div className="@container space-y-4">
      <header className="flex flex-wrap items-center gap-x-4 gap-y-2">
        <SegmentedTabs size="sm" label="Analysis" value={tab} onChange={setTab} options={TABS} />
        <PythonBadge runtime={analysis.runtime} />
      </header>
      {tab === 'run' ? <RunTab analysis={analysis} /> : null}
      {isUnread ? <Unread history={analysis.history} /> : null}
      {tab === 'results' && !isUnread ? <ResultsTab run={analysis.shownRun} /> : null}
      {tab === 'history' && !isUnread ? <HistoryTab analysis={analysis} /> : null}
      {tab === 'workflows' ? <WorkflowsTab analysis={analysis} /> : null}
      {analysis.isLeaving ? (
        <ConfirmDialog
          title={`Leave ${analysis.draft.name ? `“${analysis.draft.name}”` : 'this workflow'} without saving it?`}
          description="What you changed there since it was last saved is lost."
          action="Leave without saving"
          onClose={analysis.stay}
          onConfirm={async () => {
            // Leaving happens only here, after the owner confirms; closing the dialog calls stay
            // instead.
            analysis.leave();
            return null;
          }}
        />
      ) : null}
    </div>
  );
}

/**
 * Loading is asked first, so a retry that sets it shows the spinner in place of the old error.
 * Without a message from the error, the fixed sentence stands in.
 */
const Unread = ({ history: { loading, error, reload } }: Pick<Analysis, 'history'>) =>
  loading ? (
    <Spinner label="Reading the runs…" />
  ) : (
    <ErrorNote reason={error?.message || 'The runs couldn’t be read.'} onRetry={reload} />
  );

function PythonBadge({ runtime: { data, loading } }: Pick<Analysis, 'runtime'>) {
  // No answer counts as not available. The text says it is checking only until the first data, so
  // a later check keeps the last verdict on screen, and a failed first check ends as unavailable.
  const available = data?.available ?? false;
  return (
    <p
      className={`ml-auto flex items-center gap-1.5 text-xs ${available ? 'text-success' : 'text-muted-foreground'}`}
    >
      <StatusDot status={available ? 'success' : 'idle'} size={6} />
      {loading && !data
        ? 'Checking Python…'
        : available
          ? data?.version || 'Python ready'
          : 'Python unavailable'}
    </p>
  );
}
