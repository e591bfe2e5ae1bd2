import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { resolveInside } from '@/system/safe-path';
import { writeWholeFile } from '@/system/whole-file';
import { shippedFile } from './shipped-files';

/**
 * The contract that a kind of app has with the rest of Brimlet, laid into the folders of such apps. These copies are
 * Brimlet's own and nobody's prose: one that differs from the shipped file is replaced.
 */

const FOLDER = join('.brimlet', 'instructions');
const HONO = 'brimlet_hono_api_instruction.md';
const PYTHON_API = 'brimlet_python_api_instruction.md';
const SCRIPT_FLOW = 'brimlet_py_instruction.md';

export const HONO_API_INSTRUCTION_REL = join(FOLDER, HONO);
export const PYTHON_API_INSTRUCTION_REL = join(FOLDER, PYTHON_API);
export const PYTHON_INSTRUCTION_REL = join(FOLDER, SCRIPT_FLOW);

/** Gives what was written, with forward slashes. An agent without its contract knows less; its turn goes on. */
export const ensureHonoAppInstructions = (appDir: string, appType: string, sourceFile?: string) =>
  place(appDir, appType === 'api-hono' || appType === 'api' ? HONO : undefined, sourceFile);

export const ensurePythonAppInstructions = (appDir: string, appType: string, sourceFile?: string) =>
  place(
    appDir,
    appType === 'api-python' ? PYTHON_API : appType === 'python-script-flow' ? SCRIPT_FLOW : undefined,
    sourceFile,
  );

async function place(appDir: string, name: string | undefined, sourceFile?: string): Promise<string[]> {
  const source = name && (sourceFile ?? shippedFile('instructions', name));
  if (!source) return [];
  try {
    const target = await resolveInside(appDir, join(FOLDER, name));
    const content = await readFile(source, 'utf8');
    if (!target || content === (await readFile(target, 'utf8').catch(() => undefined))) return [];
    await mkdir(dirname(target), { recursive: true });
    await writeWholeFile(target, content);
    return [`.brimlet/instructions/${name}`];
  } catch {
    return [];
  }
}
