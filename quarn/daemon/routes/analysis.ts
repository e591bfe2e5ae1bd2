/*
 * Gives access to an app's scripts, workflows and past runs on this computer. One wrapper serves
 * all the routes: it reads the sent fields, finds the app's folder, refuses with 404 if that is
 * gone, and sends whatever the inner function returns. The inner functions therefore need no
 * response of their own; they return a value, or throw a Refusal to end the call.
 */
import { existsSync } from 'node:fs';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import { resolveAppFolder } from '@/quarn/daemon/apps/resolve-app';
import { describeRuntime } from '@/quarn/daemon/console/analysis-runtime';
import { readAnalysisRuns, runWorkflow } from '@/quarn/daemon/console/analysis-steps';
import {
  deleteAnalysisWorkflow,
  listAnalysisWorkflows,
  listPythonScripts,
  normalizeWorkflow,
  saveAnalysisWorkflow,
} from '@/quarn/daemon/console/analysis-workflows';
import { runAnalysis } from '@/quarn/daemon/console/python-sandbox';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Sendable, TypedResponse } from '@/quarn/daemon/server/terms';
import type { Call } from '@/quarn/daemon/server/types';

const NOT_HERE = "We do not have this app's code on this computer, so its local workflows are unavailable.";

/** An app's scripts as analyses: what there is, what ran, and running them on this computer. */
export const analysisRoutes = routes({
  'GET /apps/:appId/analysis/runtime': inFolder(describeRuntime),
  'GET /apps/:appId/analysis/scripts': inFolder((folder) => ({ scripts: listPythonScripts(folder) })),
  'GET /apps/:appId/analysis/runs': inFolder((folder) => ({ runs: readAnalysisRuns(folder) })),
  'POST /apps/:appId/analysis/run': inFolder(runCode),

  'GET /apps/:appId/analysis/workflows': inFolder((folder) => ({ workflows: listAnalysisWorkflows(folder) })),
  'POST /apps/:appId/analysis/workflows': inFolder(saveAnalysisWorkflow),
  'DELETE /apps/:appId/analysis/workflows/:workflowId': inFolder(removeWorkflow),
  'POST /apps/:appId/analysis/workflow-runs': inFolder(runSteps),
});

type Fields = Record<string, unknown>;

/** Answers with what is found or done in the app's folder. */
function inFolder<T, C extends Call<'appId'> = Call<'appId'>>(
  make: (folder: string, fields: Fields, call: C) => T | Promise<T>,
) {
  // The response type carries T, so the answer type of a route follows from what its make function
  // returns.
  return async (call: C & { response: TypedResponse<T> }) => {
    const fields = await sentFields(call);
    const folder = await resolveAppFolder(call, call.appId);
    // A link outlives a folder that was deleted by hand.
    if (!folder || !existsSync(folder)) throw new Refusal(NOT_HERE, 404);
    sendData<T>(call.response, (await make(folder, fields, call)) as Sendable<T>);
  };
}

function runCode(cwd: string, { code, timeoutMs }: Fields) {
  // The check only decides whether there is code to run. What runs is the value as it was sent,
  // not what textOf made of it.
  if (!textOf(code)) throw new Refusal('Send the code to run.');
  return runAnalysis({ cwd, code: String(code), timeoutMs });
}

function runSteps(folder: string, { workflow, inputs, savedWorkflowId }: Fields, { appId }: Call<'appId'>) {
  const wanted = normalizeWorkflow(workflow);
  if (wanted.steps.length === 0) throw new Refusal('Add at least one script before running this workflow.');
  // A workflow sent without a saved id gets a prefixed one: an id of "w1" becomes "unsaved-w1". A
  // given savedWorkflowId replaces the id inside the workflow.
  const id = textOf(savedWorkflowId) ?? `unsaved-${wanted.id}`;
  // Inputs without text are left out rather than passed on empty, so the run sees them as not
  // given.
  const values = Object.entries(recordOf(inputs)).filter((entry): entry is [string, string] =>
    Boolean(textOf(entry[1])),
  );
  return runWorkflow(folder, appId, { ...wanted, id }, Object.fromEntries(values));
}

function removeWorkflow(folder: string, _: Fields, { workflowId }: Call<'appId' | 'workflowId'>) {
  // Deleting the same workflow twice ends in a 404 the second time.
  if (deleteAnalysisWorkflow(folder, workflowId)) return { deleted: workflowId };
  throw new Refusal('This workflow is no longer there.', 404);
}
