import { randomUUID } from 'node:crypto';
import { constants, mkdirSync, statSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import {
  type AnalysisArtifact,
  type AnalysisInput,
  AnalysisRunRecord,
  type AnalysisWorkflow,
} from '@/common/records/analysis';
import { readAs } from '@/common/records/schema';
import { walkFolderSync } from '@/system/walk-folder';
import { ensureRunIgnore, RUN_DIR, readRecord, workflowFilesIn, writeRecord } from './analysis-workflows';

/** The folder of each run: its record, the files that it was given and all that its steps wrote. */

export function createRunRecord(
  appDir: string,
  appId: string,
  workflow: AnalysisWorkflow,
  values: Record<string, string>,
): { record: AnalysisRunRecord; runDir: string } {
  const startedAt = new Date().toISOString();
  const id = `${startedAt.replace(/[:.]/g, '-')}-${randomUUID().slice(0, 8)}`;
  const runDir = join(appDir, RUN_DIR, id);
  mkdirSync(join(runDir, 'inputs'), { recursive: true });
  const record: AnalysisRunRecord = {
    id,
    appId,
    runPath: runDir,
    workflowId: workflow.id.startsWith('unsaved-') ? null : workflow.id,
    workflowName: workflow.name,
    status: 'running',
    startedAt,
    inputs: { ...values },
    workflow,
    steps: workflow.steps.map(({ id, name, script, outputName }) => {
      const outputPath = join(runDir, 'outputs', outputName);
      mkdirSync(outputPath, { recursive: true });
      return { id, name, script, status: 'waiting', outputPath };
    }),
    artifacts: [],
  };
  writeRunRecord(runDir, record);
  ensureRunIgnore(appDir);
  return { record, runDir };
}

export const writeRunRecord = (runDir: string, record: AnalysisRunRecord): void =>
  writeRecord(join(runDir, 'run.json'), record);

/** The latest first. */
export function listAnalysisRuns(appDir: string): AnalysisRunRecord[] {
  const runs = join(appDir, RUN_DIR);
  return workflowFilesIn(runs)
    .filter((entry) => entry.isDirectory())
    .flatMap(({ name }) => readAs(AnalysisRunRecord, readRecord(join(runs, name, 'run.json'))) ?? [])
    .sort((a, b) => b.startedAt.localeCompare(a.startedAt));
}

/** The run reads copies: it can't harm the owner's files, nor do later changes to them alter what it read. */
export async function copyRunInputs(
  runDir: string,
  definitions: readonly AnalysisInput[],
  values: Record<string, unknown>,
): Promise<Record<string, string>> {
  const resolved: Record<string, string> = {};
  for (const { id, label, type, defaultValue = '' } of definitions) {
    const given = values[id];
    const value = typeof given === 'string' ? given : defaultValue;
    resolved[id] = value;
    if (type !== 'file' || value === '') continue;
    if (!statSync(value, { throwIfNoEntry: false })?.isFile())
      throw new Error(`The file selected for ${label} is no longer available.`);
    const name = basename(value).replace(/[^A-Za-z0-9._-]/g, '-') || `${id}.data`;
    const copy = join(runDir, 'inputs', `${id}-${name}`);
    // A file of some gigabytes would hold up the whole app, so nothing waits for it but this run.
    await copyFile(value, copy, constants.COPYFILE_FICLONE);
    resolved[id] = copy;
  }
  return resolved;
}

/** Puts what a run knows in the places that an argument names; in one go, so that nothing chosen is read as a name. */
export const resolveArgumentValue = (
  value: string,
  inputs: Record<string, string>,
  stepOutputs: Record<string, string>,
): string =>
  value.replace(
    /\{\{(?:inputs\.([\w-]+)|steps\.([\w-]+)\.output)\}\}/g,
    (_, input: string | undefined, step: string) => (input ? inputs[input] : stepOutputs[step]) ?? '',
  );

const MAX_ARTIFACTS = 500;

export function collectRunArtifacts(runDir: string): AnalysisArtifact[] {
  const found: AnalysisArtifact[] = [];
  for (const { path: below, entry } of walkFolderSync(join(runDir, 'outputs'))) {
    if (found.length === MAX_ARTIFACTS) break;
    const path = `outputs/${below}`;
    const localPath = join(runDir, path);
    if (entry.isFile()) found.push({ name: entry.name, localPath, path, size: statSync(localPath).size });
  }
  return found.sort((one, other) => one.path.localeCompare(other.path));
}
