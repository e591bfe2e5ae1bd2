/*
 * Holds the analysis being composed for one app, with the reads and calls around it. Edits go
 * through change into draft, while kept remembers what the draft is measured against. Opening a
 * workflow or a blank one passes through turnTo, which either begins it at once or parks it in
 * next until leave and stay are called. Saving posts the draft and reloads the workflows; running
 * posts it and reloads the runs. Unsaved work is written to the drafts store after a render and
 * read back at the next mount.
 */
import { useEffect, useState } from 'react';
import { parseJson } from '@/common/daemon/json.pure';
import { withChanges } from '@/common/daemon/json-changes.pure';
import { to } from '@/common/daemon/routes';
import { AnalysisDraft, type AnalysisRunRecord, type AnalysisWorkflow } from '@/common/records/analysis';
import { dictionary, type Read, readAs, record, text, textOr, withDefault } from '@/common/records/schema';
import { BLANK, firstValues, missingInput } from '@/src/components/apps/analysis-draft.pure';
import { keepDraft, readDraft } from '@/src/components/common/drafts';
import { useBusyWith, useFailure } from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';

export type AnalysisTab = 'run' | 'results' | 'history' | 'workflows';

/** What was changed and not saved, for whoever comes back to it. */
const Unfinished = record({
  draft: AnalysisDraft,
  /** What the draft began as or was last saved as. */
  kept: AnalysisDraft,
  savedId: text(),
  values: withDefault(dictionary(textOr('')), {}),
});

/** What the panel knows of an app's analyses and the one that is being composed. */
export function useAnalysis(appId: string) {
  const saved = to('/apps/:appId/analysis/workflows', { appId });
  const call = useQuarnAction();
  const runtime = useQuarnFetch(to('/apps/:appId/analysis/runtime', { appId }));
  const scripts = useQuarnFetch(to('/apps/:appId/analysis/scripts', { appId }));
  const workflows = useQuarnFetch(saved);
  const runs = useQuarnFetch(to('/apps/:appId/analysis/runs', { appId }), {
    // Whoever comes back while one is under way sees how it ends.
    refreshMs: (known) => (known?.runs.some(({ status }) => status === 'running') ? 5_000 : undefined),
  });

  const [tab, setTab] = useState<AnalysisTab>('run');
  const place = `analysis ${appId}`;
  // Read once, at mount. Later renders write to the same place but don't read it again.
  const [left] = useState(() => readAs(Unfinished, parseJson(readDraft(place))));
  // Without a readable leftover, draft and kept are the same BLANK object, which makes the start
  // count as unchanged.
  const [draft, setDraft] = useState(left?.draft ?? BLANK);
  const [kept, setKept] = useState(left?.kept ?? BLANK);
  const [savedId, setSavedId] = useState(left?.savedId ?? null);
  const [values, setValues] = useState(left?.values ?? {});
  const [naming, setNaming] = useState(false);
  const [busy, during] = useBusyWith<'saving' | 'running'>();
  const [problem, setProblem] = useFailure('Analysis');
  // While this is null, the first run of the list is shown.
  const [selectedRun, setSelectedRun] = useState<string | null>(null);
  // The reply to the last start. It bridges the time until the reloaded list has that run; from
  // then on the list's own record is preferred.
  const [lastRun, setLastRun] = useState<AnalysisRunRecord | null>(null);
  /** What is to be opened once its owner has let go of the unsaved one. */
  const [next, setNext] = useState<{ draft: AnalysisDraft; id: string | null } | null>(null);
  // Compares objects, not their contents, so typing something and taking it back still counts as a
  // change. A restored pair is parsed into two objects and is therefore dirty from the start.
  const dirty = draft !== kept;

  const change = (next: AnalysisDraft) => {
    setDraft(next);
    setProblem(null);
  };
  // Makes one object both draft and kept, so the new one starts unchanged. Input values start anew
  // as well, since they belong to the former draft.
  const begin = (next: AnalysisDraft, id: string | null) => {
    // What is saved now would be taken for the next one.
    if (busy === 'saving') return;
    setDraft(next);
    setKept(next);
    setSavedId(id);
    setValues(firstValues(next));
    setNaming(false);
    setProblem(null);
    setTab('run');
  };
  const turnTo = (next: AnalysisDraft, id: string | null) => {
    // A changed name or description alone is not work: with 0 steps and 0 inputs the sum is 0, and
    // the draft is replaced without asking.
    const isWork = draft.steps.length + draft.inputs.length > 0;
    if (dirty && isWork) setNext({ draft: next, id });
    else begin(next, id);
  };

  const send = async (id: string | undefined) => {
    // An agent may have changed the saved one meanwhile.
    const now = await call({ path: saved });
    const stored = now.ok && now.data.workflows.find((workflow) => workflow.id === id);
    // The stored one, kept and the draft go in together, so that the owner's own changes are laid
    // over what is stored now. If the read failed or the id isn't found, the draft goes whole. The
    // id comes last because an opened workflow brings its own id along in the draft, and saving as
    // new must override it with undefined.
    const body = { ...(stored ? withChanges(stored, kept, draft) : draft), id };
    return call({ path: saved, method: 'POST', body });
  };
  const save = async (asNew = false) => {
    if (!draft.name.trim()) {
      setNaming(true);
      return setProblem('Give this workflow a name before saving it.');
    }
    if (draft.steps.length === 0) return setProblem('Add at least one script before saving this workflow.');
    setProblem(null);
    // Undefined stands for a new workflow: either it was asked for, or this one has never been
    // saved.
    const id = (!asNew && savedId) || undefined;
    const reply = await during('saving', send(id));
    if (!reply.ok) return setProblem(reply.error.message || 'The workflow could not be saved.');
    const saved = reply.data;
    // What was changed meanwhile stays, and waits to be saved.
    setDraft((known) => (known === draft ? saved : known));
    // If nothing was typed during the save, draft is now this same object and dirty turns false.
    // Otherwise the newer draft differs from it and stays dirty.
    setKept(saved);
    setSavedId(saved.id);
    setNaming(false);
    workflows.reload();
  };

  const run = async () => {
    // Also stops a run while a save is under way, and does so without a message.
    if (!runtime.data?.available || busy || draft.steps.length === 0) return;
    const missing = missingInput(draft, values);
    if (missing) return setProblem(`Choose a value for ${missing.label} before running.`);
    setProblem(null);
    // Unlike saving, running needs no name: one of mere spaces becomes "Untitled workflow" in what
    // is sent, while the draft keeps it.
    const workflow = { ...draft, name: draft.name.trim() || 'Untitled workflow' };
    // The draft itself is sent, so unsaved changes take part in the run. The id tells which saved
    // workflow it belongs to, or is null.
    const body = { workflow, inputs: values, savedWorkflowId: savedId };
    const path = to('/apps/:appId/analysis/workflow-runs', { appId });
    const reply = await during('running', call({ path, method: 'POST', body }));
    if (!reply.ok) return setProblem(reply.error.message || 'The workflow could not be started.');
    setLastRun(reply.data);
    setSelectedRun(reply.data.id);
    setTab('results');
    runs.reload();
  };

  /** Why it failed, or null. */
  const remove = async ({ id }: AnalysisWorkflow): Promise<string | null> => {
    const path = to('/apps/:appId/analysis/workflows/:workflowId', { appId, workflowId: id });
    const reply = await call({ path, method: 'DELETE' });
    if (!reply.ok) return reply.error.message || 'The workflow could not be deleted.';
    // Without this the panel would go on holding the id of a deleted workflow. It calls begin
    // directly, so unsaved changes to the deleted one go without a question.
    if (id === savedId) begin(BLANK, null);
    workflows.reload();
    return null;
  };

  useEffect(() => {
    const unfinished: Read<typeof Unfinished> = { draft, kept, savedId, values };
    // Once nothing is unsaved, empty text replaces what was stored. Input values alone don't make
    // the draft dirty, so they are kept just along with an unsaved draft.
    keepDraft(place, dirty ? JSON.stringify(unfinished) : '');
  }, [place, dirty, draft, kept, savedId, values]);

  const known = runs.data?.runs ?? [];
  return {
    runtime,
    workflows,
    runs: known,
    /** How the reading of them stands. */
    history: runs,
    scripts: scripts.data?.scripts ?? [],
    scriptsRead: scripts.data !== null,
    readError: scripts.error?.message ?? null,
    lookForScripts: scripts.reload,
    tab,
    setTab,
    draft,
    change,
    savedId,
    values,
    dirty,
    naming,
    setNaming,
    busy,
    problem,
    setProblem,
    setValue: (id: string, value: string) => {
      setValues((all) => ({ ...all, [id]: value }));
      setProblem(null);
    },
    save,
    run,
    remove,
    open: (workflow: AnalysisWorkflow) => turnTo(workflow, workflow.id),
    startBlank: () => turnTo(BLANK, null),
    isLeaving: next !== null,
    // next stays set here, so the caller has to follow up with stay for isLeaving to end.
    leave: () => next && begin(next.draft, next.id),
    stay: () => setNext(null),
    shownRun:
      known.find(({ id }) => id === selectedRun) ??
      (lastRun?.id === selectedRun ? lastRun : undefined) ??
      known[0] ??
      null,
    showRun: (id: string) => {
      setSelectedRun(id);
      setTab('results');
    },
  };
}

/**
 * Follows whatever the hook returns, so a member added or renamed there shows up in the types of
 * the tabs that take it.
 */
export type Analysis = ReturnType<typeof useAnalysis>;
