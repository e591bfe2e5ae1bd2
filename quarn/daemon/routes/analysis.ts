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
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { passAppHere } from './apps';

const NOT_HERE = "We do not have this app's code on this computer, so its local workflows are unavailable.";

type Fields = Record<string, unknown>;
type Answer = (folder: string, fields: Fields, appId: string) => unknown;

const DOORS: Readonly<Record<string, Answer>> = {
  'GET runtime': describeRuntime,
  'GET scripts': (folder) => ({ scripts: listPythonScripts(folder) }),
  'GET workflows': (folder) => ({ workflows: listAnalysisWorkflows(folder) }),
  'GET runs': (folder) => ({ runs: readAnalysisRuns(folder) }),
  'POST workflows': saveAnalysisWorkflow,
  'POST run': (cwd, { code, timeoutMs }) =>
    textOf(code) ? runAnalysis({ cwd, code: String(code), timeoutMs }) : refuse('Send the code to run.'),
  'POST workflow-runs': (folder, { workflow, inputs, savedWorkflowId }, appId) => {
    const wanted = normalizeWorkflow(workflow);
    if (wanted.steps.length === 0) refuse('Add at least one script before running this workflow.');
    const id = textOf(savedWorkflowId) ?? `unsaved-${wanted.id}`;
    const values = Object.entries(recordOf(inputs)).filter((entry): entry is [string, string] =>
      Boolean(textOf(entry[1])),
    );
    return runWorkflow(folder, appId, { ...wanted, id }, Object.fromEntries(values));
  },
};

class Refusal extends Error {}
function refuse(message: string): never {
  throw new Refusal(message);
}

/** An app's scripts as analyses: what there is, what ran, and running them on this computer. */
export const handleAnalysis: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, appId = '', part, door = '', id, ...more] = segments;
  if (family !== 'apps' || part !== 'analysis' || more.length > 0) return false;
  const removes = method === 'DELETE' && door === 'workflows' && id !== undefined;
  const answer = id === undefined ? DOORS[`${method} ${door}`] : undefined;
  if (!removes && !answer) return false;
  if (!(await passAppHere({ ...context, appId }))) return true;
  if (await refuseUnreadableBody(context)) return true;

  const folder = await resolveAppFolder(context, appId);
  // A link outlives a folder that was deleted by hand.
  if (!folder || !existsSync(folder)) {
    sendError(response, 'bad_request', NOT_HERE, 404);
  } else if (answer) {
    try {
      const fields = method === 'POST' ? await readFields(request) : {};
      sendData(response, await answer(folder, fields, appId));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      sendError(response, 'bad_request', error.message);
    }
  } else if (deleteAnalysisWorkflow(folder, id!)) {
    sendData(response, { deleted: id });
  } else {
    sendError(response, 'bad_request', 'This workflow is no longer there.', 404);
  }
  return true;
};
