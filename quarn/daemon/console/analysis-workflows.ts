import { randomUUID } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { anyText, isRecord, parseRecord, recordOf } from '@/common/daemon/json.pure';
import { MADE_FOLDERS } from '@/common/files/made-folders.pure';
import type {
  AnalysisArgument,
  AnalysisInput,
  AnalysisStep,
  AnalysisWorkflow,
} from '@/common/records/analysis';
import { walkFolderSync } from '@/system/walk-folder';
import { writeWholeFileSync } from '@/system/whole-file';

/**
 * An app's analyses as small files of its repository. What comes in is cut to size; each step is synchronous, so that two
 * saves can't come between each other.
 */

const ANALYSIS_WORKFLOW_VERSION = 1;
const BRIMLET_DIR = '.brimlet';
const WORKFLOW_DIR = join(BRIMLET_DIR, 'workflows');
export const RUN_DIR = join(BRIMLET_DIR, 'runs');

const MAX_SLUG = 60;

/** What a text becomes in a path; made again of its own result it stays the same. */
function safeSlug(value: string, fallback = 'workflow'): string {
  const words = value.normalize('NFKD').replace(/[^A-Za-z0-9]+/g, '-');
  return words.replace(/^-/, '').slice(0, MAX_SLUG).replace(/-$/, '').toLowerCase() || fallback;
}

/** The trimmed text; the fallback stands in for what is no text, not for an empty one. */
const text = (value: unknown, fallback = '') => anyText(value)?.trim() ?? fallback;
const listOf = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.map(recordOf) : [];

const INPUT_TYPES: readonly unknown[] = [
  'file',
  'text',
  'number',
  'select',
] satisfies AnalysisInput['type'][];

function normalizeInput(raw: Record<string, unknown>, index: number): AnalysisInput {
  const label = text(raw.label, `Input ${index + 1}`).slice(0, 80);
  const defaultValue = text(raw.defaultValue);
  const options = (Array.isArray(raw.options) ? raw.options : []).map((one) => text(one)).filter(Boolean);
  return {
    id: safeSlug(text(raw.id) || label, `input-${index + 1}`),
    label,
    type: INPUT_TYPES.includes(raw.type) ? (raw.type as AnalysisInput['type']) : 'text',
    ...(defaultValue && { defaultValue }),
    ...(options.length > 0 && { options: options.slice(0, 100) }),
  };
}

const normalizeArgument = (raw: Record<string, unknown>, index: number): AnalysisArgument => ({
  id: text(raw.id, `arg-${index + 1}`).slice(0, 80),
  name: text(raw.name).slice(0, 100),
  // Spaces at its ends can matter to the script.
  value: (anyText(raw.value) ?? '').slice(0, 4_000),
});

function normalizeStep(raw: Record<string, unknown>, index: number): AnalysisStep {
  const id = safeSlug(text(raw.id) || text(raw.name), `step-${index + 1}`);
  return {
    id,
    name: text(raw.name, `Step ${index + 1}`).slice(0, 100),
    script: text(raw.script).replaceAll('\\', '/').replace(/^\.\//, '').slice(0, 500),
    args: listOf(raw.args).slice(0, 100).map(normalizeArgument),
    outputName: safeSlug(text(raw.outputName) || id, `step-${index + 1}`),
  };
}

/** The name itself, or with the first number that makes it free. */
function freeName(name: string, isFree: (name: string) => boolean): string {
  for (let count = 1; ; count++) {
    const end = count === 1 ? '' : `-${count}`;
    const free = name.slice(0, MAX_SLUG - end.length) + end;
    if (isFree(free)) return free;
  }
}

/** Results and references go by these names: the second of two that are alike gets a number. */
function withOwnNames<K extends string, T extends Record<K, string>>(list: readonly T[], key: K): T[] {
  const wanted = new Set<string>(list.map((one) => one[key]));
  const given = new Set<string>();
  return list.map((one) => {
    const own = freeName(one[key], (name) => !given.has(name) && (name === one[key] || !wanted.has(name)));
    given.add(own);
    return { ...one, [key]: own };
  });
}

const normalizeInputs = (raw: unknown) => withOwnNames(listOf(raw).map(normalizeInput), 'id');
const normalizeSteps = (raw: unknown) =>
  withOwnNames(withOwnNames(listOf(raw).map(normalizeStep), 'id'), 'outputName');

export function normalizeWorkflow(input: unknown, existing?: AnalysisWorkflow): AnalysisWorkflow {
  const raw = recordOf(input);
  const now = new Date().toISOString();
  const name = text(raw.name, existing?.name ?? 'Untitled workflow').slice(0, 100);
  return {
    version: ANALYSIS_WORKFLOW_VERSION,
    id: safeSlug(text(raw.id) || existing?.id || name, `workflow-${randomUUID().slice(0, 8)}`),
    name,
    description: text(raw.description, existing?.description).slice(0, 1_000),
    createdAt: existing?.createdAt ?? now,
    updatedAt: now,
    inputs: Array.isArray(raw.inputs) ? normalizeInputs(raw.inputs) : (existing?.inputs ?? []),
    steps: Array.isArray(raw.steps) ? normalizeSteps(raw.steps) : (existing?.steps ?? []),
  };
}

const workflowPath = (appDir: string, id: string) => join(appDir, WORKFLOW_DIR, `${safeSlug(id)}.json`);

/** The latest change first. They come with the repository, so each is read as something that others wrote. */
export function listAnalysisWorkflows(appDir: string): AnalysisWorkflow[] {
  return filesIn(join(appDir, WORKFLOW_DIR))
    .filter((name) => name.endsWith('.json'))
    .map((name) => readRecord(join(appDir, WORKFLOW_DIR, name)))
    .filter((stored) => stored !== undefined)
    .filter(({ version }) => version === ANALYSIS_WORKFLOW_VERSION)
    .map((stored) => ({
      ...normalizeWorkflow(stored),
      createdAt: text(stored.createdAt),
      updatedAt: text(stored.updatedAt),
    }))
    .sort((a, b) => b.updatedAt.localeCompare(a.updatedAt));
}

/** Without an id it is a new one, whatever its name, and never replaces another. */
export function saveAnalysisWorkflow(appDir: string, input: unknown): AnalysisWorkflow {
  const wanted = isRecord(input) && text(input.id);
  const known = wanted ? listAnalysisWorkflows(appDir).find(({ id }) => id === safeSlug(wanted)) : undefined;
  const workflow = normalizeWorkflow(input, known);
  if (!wanted) workflow.id = freeName(workflow.id, (id) => !existsSync(workflowPath(appDir, id)));
  writeRecord(workflowPath(appDir, workflow.id), workflow);
  ensureRunIgnore(appDir);
  return workflow;
}

export function deleteAnalysisWorkflow(appDir: string, workflowId: string): boolean {
  const path = workflowPath(appDir, workflowId);
  if (!existsSync(path)) return false;
  rmSync(path);
  return true;
}

const MAX_DEPTH = 10;
const MAX_SCRIPTS = 500;

/** What can be a step, by its path in the app's folder. */
export function listPythonScripts(appDir: string): string[] {
  const found: string[] = [];
  const skips = (name: string) => MADE_FOLDERS.has(name) || name === BRIMLET_DIR;
  for (const { path, entry } of walkFolderSync(appDir, { skips, deepest: MAX_DEPTH })) {
    if (found.length >= MAX_SCRIPTS) break;
    if (entry.isFile() && /\.py$/i.test(path)) found.push(path);
  }
  return found.sort((a, b) => a.localeCompare(b));
}

/** What runs leave is data of the day, and stays out of the repository. */
export function ensureRunIgnore(appDir: string): void {
  const rule = '.brimlet/runs/';
  const path = join(appDir, '.gitignore');
  const known = existsSync(path) ? readFileSync(path, 'utf8') : '';
  if (known.split('\n').some((line) => [rule, `/${rule}`].includes(line.trim()))) return;
  writeWholeFileSync(path, `${known}${known && !known.endsWith('\n') ? '\n' : ''}${rule}\n`);
}

export function workflowFilesIn(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

const filesIn = (folder: string) =>
  workflowFilesIn(folder)
    .filter((entry) => entry.isFile())
    .map(({ name }) => name);

export function readRecord(path: string): Record<string, unknown> | undefined {
  try {
    return parseRecord(readFileSync(path, 'utf8'));
  } catch {
    return undefined;
  }
}

export function writeRecord(path: string, record: unknown): void {
  mkdirSync(join(path, '..'), { recursive: true });
  writeWholeFileSync(path, `${JSON.stringify(record, null, 2)}\n`);
}
