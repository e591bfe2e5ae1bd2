import { resolve } from 'node:path';
import type { AskOutcome } from '@/common/cards/ai-request';
import type { RunArtifact, RunStep } from '@/common/steps/run-records';
import { type ActiveRun, getActiveRun, getSoleActiveRun } from '@/quarn/daemon/runs/active-runs';
import { ASK_STEP_TYPE, askFor } from '@/quarn/daemon/runs/agent-asks';
import {
  type Report,
  type ReportedQuestion,
  readArtifact,
  readQuestion,
  readReportedStep,
} from '@/quarn/daemon/runs/agent-reports.pure';
import { liesInPassing } from '@/quarn/daemon/runs/artifact-location';
import { agentRequestHref } from '@/quarn/daemon/runs/run-notices.pure';
import { isUnattended } from '@/quarn/daemon/server/approval-rules.pure';
import { passScope } from '@/quarn/daemon/server/record-scope';
import { sentFields } from '@/quarn/daemon/server/relay';
import { Refusal, sendData, untilGone } from '@/quarn/daemon/server/respond';
import { routes } from '@/quarn/daemon/server/route';
import type { Call } from '@/quarn/daemon/server/types';

interface Resolved {
  key: string;
  run: ActiveRun;
}

/** What an agent at work reports onto its own run, and what it asks the owner. */
export const runRoutes = routes({
  async 'GET /runs/:runId'(call) {
    const found = await findRun(call);
    if (!found) return;
    const { taskId, conversationId, projectId, cwd, agent } = found.run;
    const about = { taskId, conversationId, projectId, cwd, agent };
    sendData(call.response, { runId: found.key, active: true, ...about });
  },
  async 'POST /runs/:runId/artifacts'(call) {
    const told = await readReport(call, readArtifact);
    if (told) sendData(call.response, await addArtifact(...told));
  },
  async 'POST /runs/:runId/steps'(call) {
    const told = await readReport(call, readReportedStep);
    if (told) sendData(call.response, await addStep(...told));
  },
  async 'POST /runs/:runId/ask'(call) {
    const gone = untilGone(call.response);
    const told = await readReport(call, readQuestion);
    if (told) sendData(call.response, await ask(gone, ...told));
  },
  '* /runs/:runId': refuse,
  '* /runs/:runId/*': refuse,
});

/** Whatever an agent reports, that its run is over is said first. */
function refuse({ runId, segments }: Call<'runId'>) {
  liveRun(runId);
  throw new Refusal(`Unknown route: /v1/${segments.join('/')}`, 404);
}

/** When it gives nothing, the request has been answered. */
async function findRun(call: Call<'runId'>): Promise<Resolved | undefined> {
  const found = liveRun(call.runId);
  return (await passScope(call, found.run.projectId)) ? found : undefined;
}

function liveRun(id: string): Resolved {
  const isAny = id === 'current' || id === '-';
  const run = getActiveRun(id);
  const found = isAny ? getSoleActiveRun() : run && { key: id, run };
  if (found) return found;
  const message = isAny
    ? 'No single active run to attach to. Pass the run id explicitly (it is in $BRIMLET_RUN_ID).'
    : `Run ${id} is not active. Artifacts and questions can only be recorded while the run is executing.`;
  throw new Refusal(message, 409, 'no_active_run');
}

/** What an agent reports onto a run. When it gives nothing, the request has been answered. */
async function readReport<T>(
  call: Call<'runId'>,
  read: (body: Record<string, unknown>) => Report<T>,
): Promise<[T, Resolved] | undefined> {
  const found = await findRun(call);
  if (!found) return undefined;
  const report = read(await sentFields(call));
  if (!report.ok) throw new Refusal(report.message);
  return [report.value, found];
}

async function addArtifact(artifact: RunArtifact, { key, run }: Resolved) {
  const { kind, title } = artifact;
  const localPath = artifact.localPath && resolve(run.cwd, artifact.localPath);
  await run.sink.createArtifact({ ...artifact, localPath });
  const isLost = localPath && liesInPassing(localPath, run.cwd);
  return { registered: true as const, kind, title, runId: key, ...(isLost && { belongsIn: run.cwd }) };
}

async function addStep(step: RunStep, { key, run }: Resolved) {
  const stepId = await run.sink.createStep(step).catch(() => null);
  return { recorded: true as const, stepId: stepId ?? null, runId: key };
}

/** Waits until the owner has answered, which may take an hour. */
async function ask(
  gone: AbortSignal,
  question: ReportedQuestion,
  { key, run }: Resolved,
): Promise<AskOutcome> {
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
  const href = agentRequestHref(run);
  return askFor(gone, { ...question, ...place, runKey: key, recorder: sink, href });
}

/**
 * "Auto" is the owner's approval for the turn, unless nobody is there who could have given one. With a plan they approved
 * what it says, and nothing that a step comes upon, such as what a service costs.
 */
const mayApproveItself = (run: ActiveRun) => run.autonomy === 'auto' && !run.subtaskId && !isUnattended(run);
