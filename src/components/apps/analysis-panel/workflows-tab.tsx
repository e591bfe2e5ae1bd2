/*
 * Lists the saved workflows of an app and lets its owner open one, begin a blank one or delete
 * one. The list and the actions come from the analysis hook; the one thing held here is which
 * workflow waits for its deletion to be confirmed. The bin button sets it, the dialog then calls
 * remove, and closing the dialog clears it. After a deletion the hook reloads the list, so nothing
 * is taken out of it here.
 */
import { Plus, Trash2, Workflow } from 'lucide-react';
import { useState } from 'react';
import type { AnalysisWorkflow } from '@/common/records/analysis';
import { plural } from '@/common/text/title-case.pure';
import { Button, ConfirmDialog, EmptyState, ErrorNote, IconButton, Spinner } from '@/src/components/kit';
import { timeText } from './results-tab';
import type { Analysis } from './use-analysis';

export function WorkflowsTab({ analysis }: { analysis: Analysis }) {
  // open and startBlank may not act at once: with unsaved work in the panel they park the request,
  // and the hook reports isLeaving.
  const { workflows, open, startBlank, remove } = analysis;
  // Keeps the whole workflow and not just its id, because the dialog names it in its title and
  // must be able to do so even if the list is reloaded meanwhile.
  const [deleting, setDeleting] = useState<AnalysisWorkflow | null>(null);
  // Empty before the first read as well, which is why loading and error are asked about before the
  // length. Once there is data, a reload or a failed one leaves the list on show.
  const saved = workflows.data?.workflows ?? [];
  return (
    <div className="space-y-3">
      <div className="flex items-center gap-3">
        <div className="min-w-0 flex-1">
          <h3 className="font-medium text-sm">Saved workflows</h3>
          <p className="text-faint text-xs">Stored in .brimlet/workflows inside this app’s repo.</p>
        </div>
        <Button size="sm" variant="outline" onClick={startBlank}>
          <Plus aria-hidden="true" />
          New workflow
        </Button>
      </div>
      {workflows.loading && !workflows.data ? (
        <Spinner label="Loading workflows…" />
      ) : workflows.error && !workflows.data ? (
        <ErrorNote reason={workflows.error.message} onRetry={workflows.reload} />
      ) : saved.length === 0 ? (
        <EmptyState className="py-6" icon={<Workflow />} title="No saved workflows">
          Build an unsaved run first, then save it when the recipe is ready to repeat.
        </EmptyState>
      ) : (
        <ul className="divide-y rounded-lg border bg-surface">
          {saved.map((workflow) => (
            <li key={workflow.id} className="flex items-center pr-2 hover:bg-accent">
              <button
                type="button"
                onClick={() => open(workflow)}
                className="bm-focus min-w-0 flex-1 rounded-lg px-3 py-2 text-left"
              >
                <span className="block truncate font-medium">{workflow.name}</span>
                <span className="block truncate text-muted-foreground text-xs">
                  {plural(workflow.steps.length, 'step')}
                  {workflow.updatedAt ? ` · Updated ${timeText(workflow.updatedAt)}` : ''}
                </span>
              </button>
              <IconButton
                size="xs"
                label={`Delete ${workflow.name}`}
                title="Delete"
                onClick={() => setDeleting(workflow)}
              >
                <Trash2 aria-hidden="true" />
              </IconButton>
            </li>
          ))}
        </ul>
      )}
      {deleting ? (
        <ConfirmDialog
          title={`Delete “${deleting.name}” from this app’s repository?`}
          description="The results of its runs stay."
          action="Delete workflow"
          onClose={() => setDeleting(null)}
          onConfirm={() => remove(deleting)}
        />
      ) : null}
    </div>
  );
}
