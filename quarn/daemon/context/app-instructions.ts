import { mkdir, readFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { shippedFile } from '@/system/installation';
import { resolveInside } from '@/system/safe-path';
import { writeWholeFile } from '@/system/whole-file';

/**
 * The contract that a kind of app has with the rest of Brimlet, laid into the folders of such apps. These copies are
 * Brimlet's own and nobody's prose: one that differs from the shipped file is replaced.
 */

const HONO_API_INSTRUCTION_REL = '.brimlet/instructions/brimlet_hono_api_instruction.md';
const PYTHON_API_INSTRUCTION_REL = '.brimlet/instructions/brimlet_python_api_instruction.md';
const PYTHON_INSTRUCTION_REL = '.brimlet/instructions/brimlet_py_instruction.md';

/** Gives what was written, with forward slashes. An agent without its contract knows less; its turn goes on. */
export const ensureHonoAppInstructions = (appDir: string, appType: string, sourceFile?: string) =>
  place(
    appDir,
    appType === 'api-hono' || appType === 'api' ? HONO_API_INSTRUCTION_REL : undefined,
    sourceFile,
  );

export const ensurePythonAppInstructions = (appDir: string, appType: string, sourceFile?: string) =>
  place(
    appDir,
    appType === 'api-python'
      ? PYTHON_API_INSTRUCTION_REL
      : appType === 'python-script-flow'
        ? PYTHON_INSTRUCTION_REL
        : undefined,
    sourceFile,
  );

async function place(appDir: string, path: string | undefined, sourceFile?: string): Promise<string[]> {
  const source = path && (sourceFile ?? shippedFile('instructions', basename(path)));
  if (!source) return [];
  try {
    const target = await resolveInside(appDir, path);
    const content = await readFile(source, 'utf8');
    if (!target || content === (await readFile(target, 'utf8').catch(() => undefined))) return [];
    await mkdir(dirname(target), { recursive: true });
    await writeWholeFile(target, content);
    return [path];
  } catch {
    return [];
  }
}
