/*
 * Carries out an analysis workflow and keeps its record on disk in step with it. `runWorkflow`
 * creates the record, copies the input files, then gives each step its arguments and environment,
 * made from the inputs and the outputs of the steps before it. An error in a step ends up in the
 * returned record instead of being thrown. `readAnalysisRuns` shares the set of running ids with
 * it, to tell a live run from an abandoned one.
 */
import { relative } from 'node:path';
import type { AnalysisRunRecord, AnalysisStep, AnalysisWorkflow } from '@/common/records/analysis';
import { messageOf } from '@/common/text/error-message.pure';
import { resolveInside } from '@/system/safe-path';
import {
  collectRunArtifacts,
  copyRunInputs,
  createRunRecord,
  listAnalysisRuns,
  resolveArgumentValue,
  writeRunRecord,
} from './analysis-runs';
import { MAX_TIMEOUT_MS, runAnalysisScript, summariseRun } from './python-sandbox';

/**
 * Makes an id fit for a variable's name: `raw-data` becomes `RAW_DATA`, so a script finds that
 * input in `BRIMLET_INPUT_RAW_DATA`.
 */
const keyOf = (id: string) => id.replace(/[^A-Za-z0-9]/g, '_').toUpperCase();

/** How a script finds what it was given without being told in its arguments. */
const workflowEnv = (
  runDir: string,
  outputDir: string,
  inputs: Record<string, string>,
  stepOutputs: Record<string, string>,
): Record<string, string> => ({
  BRIMLET_RUN_DIR: runDir,
  BRIMLET_OUTPUT_DIR: outputDir,
  ...Object.fromEntries(Object.entries(inputs).map(([id, value]) => [`BRIMLET_INPUT_${keyOf(id)}`, value])),
  ...Object.fromEntries(
    Object.entries(stepOutputs).map(([id, path]) => [`BRIMLET_STEP_${keyOf(id)}_OUTPUT`, path]),
  ),
});

/**
 * Ids of the runs of this process. It lives in memory only and starts out empty, which is how a
 * record still marked as running is known to be left over.
 */
const underWay = new Set<string>();

/** A run that an earlier start of the app left behind won't end any more. */
export const readAnalysisRuns = (appDir: string): AnalysisRunRecord[] =>
  listAnalysisRuns(appDir).map((run) =>
    run.status === 'running' && !underWay.has(run.id)
      ? { ...run, status: 'failed', error: 'Brimlet was closed while it ran.' }
      : run,
  );

/** Runs the steps one after another, up to the first that fails: what follows builds on it. */
export async function runWorkflow(
  appDir: string,
  appId: string,
  workflow: AnalysisWorkflow,
  values: Record<string, string>,
): Promise<AnalysisRunRecord> {
  const { record, runDir } = createRunRecord(appDir, appId, workflow, values);
  // No await comes between creating the record and this line, or a reader could take the new run
  // for an abandoned one.
  underWay.add(record.id);
  const started = Date.now();
  try {
    const inputs = await copyRunInputs(runDir, workflow.inputs, values);
    const outputs: Record<string, string> = {};
    for (const [at, step] of workflow.steps.entries()) {
      const state = record.steps[at]!;
      state.status = 'running';
      // Written before the script starts, so that readers see which step is at work; its result
      // reaches the file with the next write.
      writeRunRecord(runDir, record);
      const result = await runAnalysisScript({
        cwd: appDir,
        script: await scriptOf(appDir, step),
        args: argumentsOf(step, inputs, outputs),
        env: workflowEnv(runDir, state.outputPath, inputs, outputs),
        timeoutMs: MAX_TIMEOUT_MS,
      });
      const { ok, durationMs, stdout, stderr } = result;
      const summary = summariseRun(result);
      // Stored before the throw below, so a failed step keeps its output and summary.
      Object.assign(state, { status: ok ? 'completed' : 'failed', durationMs, summary, stdout, stderr });
      if (!ok) throw new Error(`“${step.name}” failed. ${summary}`);
      // Only steps that have ended well can be named by later ones.
      outputs[step.id] = state.outputPath;
    }
    record.status = 'completed';
  } catch (error) {
    record.status = 'failed';
    record.error = messageOf(error);
    // A script that never started has no outcome of its own.
    for (const step of record.steps) if (step.status === 'running') step.status = 'failed';
  }
  // Failed runs come here too, and keep what their steps wrote until then.
  record.artifacts = collectRunArtifacts(runDir);
  record.durationMs = Date.now() - started;
  underWay.delete(record.id);
  writeRunRecord(runDir, record);
  return record;
}

async function scriptOf(appDir: string, { name, script }: AnalysisStep): Promise<string> {
  const path = script && (await resolveInside(appDir, script));
  if (!path) throw new Error(`“${name}” names no script of this app. Choose one for it.`);
  // Relative to the app's folder, which is also the `cwd` that the script is run with.
  return relative(appDir, path);
}

/** Each as an item of its own; no shell reads them. */
const argumentsOf = (
  { args }: AnalysisStep,
  inputs: Record<string, string>,
  outputs: Record<string, string>,
): string[] =>
  args.flatMap(({ name, value }) => [
    ...(name ? [name] : []),
    ...(value ? [resolveArgumentValue(value, inputs, outputs)] : []),
  ]);
