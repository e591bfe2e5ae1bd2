import type { IncomingMessage, ServerResponse } from 'node:http';
import { resolve } from 'node:path';
import { type ActiveRun, getActiveRun, getSoleActiveRun } from '@/quarn/daemon/runs/active-runs';
import { ASK_STEP_TYPE, createAsk } from '@/quarn/daemon/runs/agent-asks';
import {
  type Question,
  type Report,
  readArtifact,
  readQuestion,
  readStep,
} from '@/quarn/daemon/runs/agent-reports.pure';
import { isDisposablePath } from '@/quarn/daemon/runs/artifact-location';
import { isUnattended } from '@/quarn/daemon/server/approval-rules.pure';
import { readFields } from '@/quarn/daemon/server/read-body';
import { refuseUnreadableBody } from '@/quarn/daemon/server/relay';
import { sendData, sendError } from '@/quarn/daemon/server/respond';
import type { RouteHandler } from '@/quarn/daemon/server/types';
import { passScope } from './record-scope';

interface Resolved {
  key: string;
  run: ActiveRun;
}

/** What an agent at work reports onto its own run, and what it asks the owner. */
export const handleRuns: RouteHandler = async (request, response, context) => {
  const { method, segments } = context;
  const [family, runId, area, ...rest] = segments;
  if (family !== 'runs' || !runId) return false;
  const found = resolveRun(runId);
  if (typeof found === 'string') {
    sendError(response, 'no_active_run', found, 409);
    return true;
  }
  const report = area && rest.length === 0 && method === 'POST' ? REPORTS.get(area) : undefined;
  const isQuestion = !area && method === 'GET';
  if (!report && !isQuestion) return false;
  if (!(await passScope(context, found.run.projectId))) return true;
  if (report) return report(request, response, found);

  const { taskId, conversationId, projectId, cwd, agent } = found.run;
  sendData(response, { runId: found.key, active: true, taskId, conversationId, projectId, cwd, agent });
  return true;
};

/** The run, or why there is none. */
function resolveRun(id: string): Resolved | string {
  if (id === 'current' || id === '-')
    return (
      getSoleActiveRun() ??
      'No single active run to attach to. Pass the run id explicitly (it is in $BRIMLET_RUN_ID).'
    );
  const run = getActiveRun(id);
  if (run) return { key: id, run };
  return `Run ${id} is not active. Artifacts and questions can only be recorded while the run is executing.`;
}

type Door = (request: IncomingMessage, response: ServerResponse, found: Resolved) => Promise<true>;

/** Reads a report and hands it on, or answers what is wrong with it. */
const reporting =
  <T>(
    read: (body: Record<string, unknown>) => Report<T>,
    take: (value: T, found: Resolved) => Promise<unknown>,
  ): Door =>
  async (request, response, found) => {
    if (await refuseUnreadableBody({ request, response })) return true;
    const report = read(await readFields(request));
    if (report.ok) sendData(response, await take(report.value, found));
    else sendError(response, 'bad_request', report.message);
    return true;
  };

const REPORTS: ReadonlyMap<string, Door> = new Map([
  [
    'artifacts',
    reporting(readArtifact, async (artifact, { key, run }) => {
      const { kind, title } = artifact;
      const localPath = artifact.localPath && resolve(run.cwd, artifact.localPath);
      await run.sink.createArtifact({ ...artifact, localPath });
      // A project that lies there itself has no better place.
      const isLost = localPath && isDisposablePath(localPath) && !isDisposablePath(run.cwd);
      return { registered: true, kind, title, runId: key, ...(isLost && { belongsIn: run.cwd }) };
    }),
  ],
  [
    'steps',
    reporting(readStep, async (step, { key, run }) => {
      const stepId = await run.sink.createStep(step).catch(() => null);
      return { recorded: true, stepId: stepId ?? null, runId: key };
    }),
  ],
  ['ask', reporting(readQuestion, ask)],
]);

/** Waits until the owner has answered, which may take an hour. */
async function ask(question: Question, { key, run }: Resolved): Promise<unknown> {
  const { taskId, conversationId, projectChannelId, projectId, sink } = run;
  if (question.type === 'approval' && mayApproveItself(run)) {
    const { title, message, options = null } = question;
    const input = { message, options };
    const output = { output: 'Approved by Auto mode' };
    const step = {
      type: ASK_STEP_TYPE,
      title,
      status: 'completed',
      agent: 'brimlet',
      input,
      output,
    } as const;
    await sink.createStep({ ...step, refType: 'auto_approval' }).catch(() => null);
    return { status: 'answered', response: { approved: true, source: 'auto' } };
  }
  const place = { taskId, conversationId, projectChannelId, projectId };
  return createAsk({ ...question, ...place, runKey: key, recorder: sink }).answered;
}

/** "Auto" is the owner's approval for the turn, unless nobody is there who could have given one. */
const mayApproveItself = (run: ActiveRun) => run.autonomy === 'auto' && !isUnattended(run);
