'use client';

import {
  Ellipsis,
  MessageCircle,
  Pencil,
  Play,
  Plus,
  Power,
  Trash2,
  Workflow as WorkflowIcon,
} from 'lucide-react';
import Link from 'next/link';
import { useRouter } from 'next/navigation';
import { useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { listOf } from '@/common/records/schema';
import { isWorkflowActive, Workflow, WorkflowExecution } from '@/common/records/workflow';
import { Ago } from '@/src/components/common/ago';
import { NoProject } from '@/src/components/common/no-project';
import { enter, useEntered } from '@/src/components/common/use-entered';

import {
  Button,
  ConfirmDialog,
  EmptyState,
  ErrorNote,
  Field,
  Form,
  IconButton,
  Input,
  LEAVING,
  Menu,
  MenuContent,
  MenuItem,
  MenuTrigger,
  Modal,
  PageHeading,
  Skeleton,
  StatusPill,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  useTry,
} from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { useProjectStore } from '@/src/stores/project';
import { ExecutionsView } from './executions-view';
import { RunDialog } from './run-dialog';
import { scheduleBeside } from './trigger-name.pure';
import {
  executionStatusBadge,
  isExecutionLive,
  latestExecution,
  workflowStatusBadge,
} from './workflow-badges.pure';
import {
  activateWorkflow,
  createWorkflow,
  deactivateWorkflow,
  deleteWorkflow,
} from './workflow-daemon-client';

/**
 * The pause between two readings of the runs while one of them is still going.
 */
const LIVE_MS = 3_000;
/** So many runs are read at first, and so many more each time earlier ones are asked for. */
const RUNS = 50;
/** The cloud gives no more at once. */
const MOST_RUNS = 500;

/**
 * Used by the list's links and after creating. The id is encoded, so that a character such as &
 * can't end the parameter early.
 */
const editorHref = (workflowId: string) => `/quarn/workflow/editor?id=${encodeURIComponent(workflowId)}`;

/** The workflows of the open project, and how their runs went. */
export function WorkflowPage() {
  const projectId = useProjectStore(({ id }) => id);
  const [tab, setTab] = useState('management');
  if (!projectId) return <NoProject />;
  // The key mounts everything below afresh for another project, so the number of runs asked for
  // and open dialogs don't carry over. The tab is kept up here and therefore does.
  return <ProjectWorkflows key={projectId} projectId={projectId} tab={tab} onTab={setTab} />;
}

/**
 * Reads both lists once for the two tabs: the runs fill the executions tab and also tell each
 * workflow's row how it last went.
 */
function ProjectWorkflows({
  projectId,
  tab,
  onTab,
}: {
  projectId: string;
  tab: string;
  onTab: (tab: string) => void;
}) {
  // Grows by 50 with each request for earlier runs, up to 500. It is the limit of the whole list,
  // not of a further page, so a longer answer holds the newest runs again.
  const [asked, setAsked] = useState(RUNS);
  // The details include the triggers, from which the rows tell when a workflow starts.
  const workflows = useQuarnFetch('/workflows', {
    reads: listOf(Workflow),
    query: { project: projectId, includeDetails: 'true' },
  });
  const executions = useQuarnFetch(to('/projects/:projectId/executions', { projectId }), {
    reads: listOf(WorkflowExecution),
    query: { limit: asked },
    keepsLast: true,
    // Reads again every three seconds as long as one known run is live, and stops by itself once
    // none is. Null, before the first answer, counts as none.
    refreshMs: (known) => (known?.some(isExecutionLive) ? LIVE_MS : undefined),
  });
  // A list that is as long as was asked for may have more behind it: 50 of 50 counts as having
  // earlier ones, 61 of 100 doesn't. While loading or after an error the answer is yes as well,
  // because a list that may be out of step can't prove that a workflow never ran. With no list at
  // all it is no.
  const { data: runs, loading, error, reload } = executions;
  // Until the longer list is there, the last one stays.
  const hasEarlier = runs !== null && (loading || error !== null || runs.length >= asked);

  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto w-full max-w-5xl px-8 pb-16">
        <PageHeading
          title="Workflow"
          description="Build, manage, and monitor automated workflows for your AI agents."
        >
          <Button variant="outline" size="sm" asChild>
            <Link href="/chat-apps">
              <MessageCircle aria-hidden="true" /> Chat apps
            </Link>
          </Button>
        </PageHeading>
        <Tabs
          value={tab}
          onValueChange={(next) => {
            onTab(next);
            // Runs may have started since the list was read, so opening the tab asks again.
            if (next === 'executions') reload();
          }}
          className="mt-5"
        >
          <TabsList>
            <TabsTrigger value="management">Workflows</TabsTrigger>
            <TabsTrigger value="executions">Executions</TabsTrigger>
          </TabsList>
          <TabsContent value="management" className="pt-5">
            <Failure of={workflows} />
            <ManagementView
              projectId={projectId}
              workflows={workflows.data}
              failed={workflows.error !== null}
              executions={runs}
              hasEarlier={hasEarlier}
              onChanged={workflows.reload}
              onExecuted={() => {
                // The run just started isn't in the list yet, so it is read again before the tab
                // changes. Calling onTab directly doesn't go through onValueChange, which would
                // otherwise do the reading.
                reload();
                onTab('executions');
              }}
            />
          </TabsContent>
          <TabsContent value="executions" className="pt-5">
            <Failure of={executions} />
            {error && !runs ? null : (
              <ExecutionsView
                executions={runs ?? []}
                loading={!runs}
                refreshing={executions.refreshing}
                onRefresh={reload}
                onEarlier={
                  hasEarlier && asked < MOST_RUNS
                    ? () => setAsked(Math.min(asked + RUNS, MOST_RUNS))
                    : undefined
                }
              />
            )}
          </TabsContent>
        </Tabs>
      </div>
    </div>
  );
}

/**
 * Stands above either tab's content and leaves it in place: what was read before an error can
 * still be shown below the note.
 */
const Failure = ({
  of: { error, reload },
}: {
  /**
   * Only these two parts are asked for, so that the readings of workflows and of runs both fit,
   * whatever their data is.
   */
  of: Pick<ReturnType<typeof useQuarnFetch>, 'error' | 'reload'>;
}) => (error ? <ErrorNote className="mb-4" reason={error.message} onRetry={reload} /> : null);

/** How a workflow's last run went; null if there was none, undefined while that isn't known. */
function LastRun({ run }: { run: WorkflowExecution | null | undefined }) {
  // Shows nothing at all, because "Never run" would be a claim that can't be made yet.
  if (run === undefined) return null;
  if (run === null) return <span className="shrink-0 text-faint text-xs">Never run</span>;
  return (
    <span className="flex shrink-0 items-center gap-2 text-faint text-xs">
      <StatusPill {...executionStatusBadge(run.status)} />
      <Ago at={run.started_at} />
    </span>
  );
}

/** Others ran so often since that the project's newest runs don't tell. */
function EarlierRun({ workflowId }: { workflowId: string }) {
  // One small request for each row that needs it, for the newest run of that workflow alone.
  const { data } = useQuarnFetch(to('/workflows/:workflowId/executions', { workflowId }), {
    reads: listOf(WorkflowExecution),
    query: { limit: 1 },
  });
  // An empty answer becomes null, "Never run". No data, be it still loading or failed, becomes
  // undefined and leaves the place empty.
  return <LastRun run={data ? (data[0] ?? null) : undefined} />;
}

/**
 * Chooses between four views: nothing when the reading failed and there are no rows to keep, a
 * skeleton while the list is null, an invitation when it is empty, and the rows otherwise. The
 * failure is checked first, so that an error can't pass for a project without workflows.
 */
function ManagementView({
  projectId,
  workflows,
  failed,
  executions,
  hasEarlier,
  onChanged,
  onExecuted,
}: {
  projectId: string;
  /** Null while they are read. */
  workflows: Workflow[] | null;
  /** They couldn't be read, or not again: that there are none isn't known. */
  failed: boolean;
  /** Null while it isn't known how they went. */
  executions: WorkflowExecution[] | null;
  /** There are older ones than these. */
  hasEarlier: boolean;
  /**
   * Called after a workflow was created, switched or deleted. The rows come from the list above,
   * which has to be read again to show it.
   */
  onChanged: () => void;
  onExecuted: () => void;
}) {
  const [creating, setCreating] = useState(false);
  // Holds the workflow as it was when its button was pressed; null keeps the dialog closed. The
  // one to be deleted is kept in the same way.
  const [running, setRunning] = useState<Workflow | null>(null);
  const [deleting, setDeleting] = useState<Workflow | null>(null);

  // Nothing changes in the row until the list has been read again, so the status shown is the
  // stored one. After an error there is a message and no new reading.
  const toggle = async (workflow: Workflow) => {
    const act = isWorkflowActive(workflow) ? deactivateWorkflow : activateWorkflow;
    const { error } = await act(workflow.id);
    if (error) toast.error(`That couldn’t be changed. ${error.message}`);
    else onChanged();
  };

  // The same button serves the empty view and the line above the list.
  const add = (
    <Button size="sm" onClick={() => setCreating(true)}>
      <Plus /> New workflow
    </Button>
  );
  return (
    <>
      {failed && !workflows?.length ? null : workflows === null ? (
        <div className="space-y-2">
          {['a', 'b', 'c'].map((row) => (
            <Skeleton key={row} className="h-15" />
          ))}
        </div>
      ) : workflows.length === 0 ? (
        <EmptyState icon={<WorkflowIcon />} title="No workflows yet" action={add}>
          A workflow does the same steps each time: at a set hour, when something happens, or when you run it.
        </EmptyState>
      ) : (
        <>
          <div className="mb-4 flex justify-end">{add}</div>
          <ul className="divide-y rounded-lg border bg-raised">
            {workflows.map((workflow) => {
              const { id, name, description, status, triggers } = workflow;
              const active = isWorkflowActive(workflow);
              // A trigger without the field counts as switched on; only an explicit false leaves
              // it out.
              const starts = triggers.filter(({ enabled }) => enabled !== false);
              // An active workflow names each of its schedules, while one that starts by other
              // triggers only adds nothing. An inactive one gets a single general sentence if a
              // trigger is switched on, or false if none is.
              const when = active
                ? starts.filter(({ type }) => type === 'schedule').map((start) => scheduleBeside('', start))
                : [starts.length > 0 && 'Starts by itself once it is active'];
              // Drops the false from above as well as an empty description. With two schedules and
              // a description, three parts are joined by dots; with none of them, the paragraph is
              // left out.
              const notes = [...when, description].filter(Boolean);
              // If a run is found here, it is shown without another request. If none is found but
              // there may be older ones, EarlierRun asks for this workflow alone. While the runs
              // aren't known, undefined is passed on and the row stays silent.
              const last = latestExecution(executions ?? [], id);
              return (
                <li key={id} className="group flex items-center gap-3 px-4 py-3">
                  <div className="min-w-0 flex-1">
                    <div className="flex items-center gap-2">
                      <Link
                        href={editorHref(id)}
                        className="bm-focus truncate rounded-sm font-medium text-sm hover:underline"
                      >
                        {name}
                      </Link>
                      <StatusPill {...workflowStatusBadge(status)} />
                    </div>
                    {notes.length > 0 ? (
                      <p className="truncate text-muted-foreground text-xs">{notes.join(' · ')}</p>
                    ) : null}
                  </div>
                  {last || !hasEarlier ? (
                    <LastRun run={executions ? last : undefined} />
                  ) : (
                    <EarlierRun workflowId={id} />
                  )}
                  <Button
                    variant="outline"
                    size="sm"
                    aria-label={`Run ${name}`}
                    onClick={() => setRunning(workflow)}
                  >
                    <Play /> Run
                  </Button>
                  <Menu>
                    <MenuTrigger asChild>
                      <IconButton size="sm" label={`More about ${name}`}>
                        <Ellipsis />
                      </IconButton>
                    </MenuTrigger>
                    <MenuContent align="end">
                      <MenuItem asChild>
                        <Link href={editorHref(id)}>
                          <Pencil /> Edit
                        </Link>
                      </MenuItem>
                      <MenuItem onSelect={() => void toggle(workflow)}>
                        <Power /> {active ? 'Deactivate' : 'Activate'}
                      </MenuItem>
                      <MenuItem variant="destructive" onSelect={() => setDeleting(workflow)}>
                        <Trash2 /> Delete…
                      </MenuItem>
                    </MenuContent>
                  </Menu>
                </li>
              );
            })}
          </ul>
        </>
      )}
      {creating ? (
        <NewWorkflow projectId={projectId} onCreated={onChanged} onClose={() => setCreating(false)} />
      ) : null}
      {running ? (
        <RunDialog
          open
          workflow={running}
          onOpenChange={(open) => !open && setRunning(null)}
          onExecuted={onExecuted}
        />
      ) : null}
      {deleting ? (
        <ConfirmDialog
          title={`Delete “${deleting.name}”?`}
          description="Its triggers and the history of its runs go with it. This can’t be undone."
          action="Delete"
          onConfirm={async () => {
            // An error is handed back as the sentence to show. Null is returned only after the
            // deletion succeeded and the list was told to read again.
            const { error } = await deleteWorkflow(deleting.id);
            if (error) return `It couldn’t be deleted. ${error.message}`;
            onChanged();
            return null;
          }}
          onClose={() => setDeleting(null)}
        />
      ) : null}
    </>
  );
}

/**
 * One shared object for an empty form, used both at the start and to clear it. It must not be
 * changed in place: the fields below spread what was entered into a new object each time.
 */
const NOTHING: { name?: string; description?: string } = {};

/** Keeps what was typed when it is closed without an answer. */
function NewWorkflow({
  projectId,
  onCreated,
  onClose,
}: {
  projectId: string;
  onCreated: () => void;
  onClose: () => void;
}) {
  const router = useRouter();
  // The project is part of the key, so that words typed for one project don't turn up in the form
  // of another.
  const draft = `new workflow ${projectId}`;
  const [entered, setEntered] = useEntered(draft, NOTHING);
  // A ref, because the cleanup below has to see the value at the moment the form goes away, and
  // setting it needs no new render. While it is false, closing the form leaves the draft alone;
  // once it is true, the draft is emptied.
  const isCreated = useRef(false);
  // Its words stand there until the workflow's own page does.
  useEffect(() => () => void (isCreated.current && enter(draft, NOTHING)), [draft]);
  // Both may be missing, as in NOTHING. The inputs get an empty string instead, since undefined
  // would make them uncontrolled.
  const { name = '', description = '' } = entered;
  const [busy, create, refusal] = useTry('New workflow', async () => {
    // Spaces around the words are cut off, and a description of spaces alone is sent as null. The
    // name can't be empty here, as the form calls create only when something is left of it after
    // trimming.
    const payload = { name: name.trim(), description: description.trim() || null };
    const { data: workflow, error } = await createWorkflow({ projectId, payload });
    // The text becomes the refusal shown under the fields. isCreated is still false, so the draft
    // survives for another try.
    if (error) return error.message;
    // Must come before the navigation, which takes this form away: its cleanup reads the flag to
    // decide whether the draft is cleared.
    isCreated.current = true;
    // For whoever comes back to the list.
    onCreated();
    // The editor is opened by the id that the answer gave, so this can't happen before the
    // workflow exists.
    router.push(editorHref(workflow.id));
    return LEAVING;
  });
  return (
    <Modal
      title="New workflow"
      width="narrow"
      busy={busy}
      keeps
      lasts
      onClose={onClose}
      onCancel={() => setEntered(NOTHING)}
      action={
        <Button size="sm" type="submit" form="new-workflow" disabled={!name.trim()} loading={busy}>
          Create
        </Button>
      }
    >
      <Form id="new-workflow" className="space-y-4" onSubmit={() => name.trim() && !busy && create()}>
        <Field label="Name">
          {(control) => (
            <Input
              {...control}
              value={name}
              onChange={({ target }) => setEntered({ ...entered, name: target.value })}
            />
          )}
        </Field>
        <Field label="Description" hint="Optional">
          {(control) => (
            <Input
              {...control}
              value={description}
              onChange={({ target }) => setEntered({ ...entered, description: target.value })}
            />
          )}
        </Field>
      </Form>
      {refusal ? (
        <ErrorNote className="mt-3" reason={`The workflow couldn’t be created. ${refusal}`} />
      ) : null}
    </Modal>
  );
}
