/*
 * Writes starter modules for an agent's subagents, schedules and memory into an app folder. Each
 * writer resolves its target below the folder first, then creates it only if nothing is there, and
 * answers with a result that says what was written or why it was skipped. Small modules are put
 * together as text by one shared builder, while the memory that isn't file-backed is copied from
 * reference files in the app. Where two files belong together, a failure on the way removes what
 * was begun and is thrown on.
 */
import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ScaffoldResult } from '@/common/apps/scaffold-result';
import { exists, isNew, needPath, safeJoin, writeNew } from './scaffold-util';

/**
 * Valid starts of an agent's parts, so that the framework finds each at once. An agent or the owner then gives it its
 * substance.
 */

const EXISTS: ScaffoldResult = { written: false, skipped: 'already-exists' };
const BAD_ID = "That id isn't a valid path.";
const BAD_PATH = "That path isn't valid.";

/**
 * `imports` maps each imported name to its module, so two names from one module become two import
 * lines.
 */
interface Module {
  imports: Record<string, string>;
  define: string;
  /** As code. */
  fields: Record<string, string>;
}

/** A JSON text is one of the app's language too. */
const text = (value: string) => JSON.stringify(value);

/**
 * Field values go in as they are: a string has to pass through `text` first, while `fileMemory()`
 * stays bare to become a call.
 */
const moduleText = ({ imports, define, fields }: Module) =>
  [
    ...Object.entries(imports).map(([name, from]) => `import { ${name} } from ${text(from)};`),
    '',
    `export default ${define}({`,
    ...Object.entries(fields).map(([name, code]) => `  ${name}: ${code},`),
    '});',
    '',
  ].join('\n');

export async function writeSubagent(
  folder: string,
  { id, description }: { id: string; description: string },
): Promise<ScaffoldResult> {
  const own = `agent/subagents/${id}`;
  const target = await needPath(folder, own, BAD_ID);
  await mkdir(dirname(target), { recursive: true });
  // Without `recursive`, `mkdir` fails on a folder that exists, which is how a taken id is noticed
  // before any file in it is touched.
  if (!(await isNew(mkdir(target)))) return { id, ...EXISTS };
  const agent = moduleText({
    imports: { defineAgent: 'eve' },
    define: 'defineAgent',
    fields: { description: text(description) },
  });
  await orRemove(target, async () => {
    await writeNew(join(target, 'agent.ts'), agent);
    await writeNew(join(target, 'instructions.md'), subagentInstructions(description));
  });
  return { id, written: true, path: `${own}/agent.ts` };
}

/**
 * Line breaks in the description become spaces, since a Markdown heading ends with its line:
 * "Sorts\nmail" gives "# Sorts mail".
 */
const subagentInstructions = (description: string) => `# ${description.replace(/\s+/g, ' ')}

Rewrite this file for what this subagent should actually do: its steps, its limits, its tone.
The description above is what its parent reads when it decides whether to hand work over;
this file is what the subagent itself follows once it runs.
`;

export async function writeSchedule(
  folder: string,
  { id, cron, prompt }: { id: string; cron: string; prompt: string },
): Promise<ScaffoldResult> {
  const path = `agent/schedules/${id}.ts`;
  const schedule = moduleText({
    imports: { defineSchedule: 'eve' },
    define: 'defineSchedule',
    fields: { cron: text(cron), markdown: text(prompt) },
  });
  const isWritten = await writeNew(await needPath(folder, path, BAD_ID), schedule);
  return isWritten ? { id, written: true, path } : { id, ...EXISTS };
}

const MEMORY = 'agent/memory.ts';
const REMEMBER = 'agent/tools/remember.ts';
const MEMORY_REFERENCE = 'reference/db-memory.ts.example';
const REMEMBER_REFERENCE = 'reference/remember-tool.ts.example';

export async function writeMemory(
  folder: string,
  { description, backend }: { description: string; backend: string },
): Promise<ScaffoldResult> {
  const target = await needPath(folder, MEMORY, BAD_PATH);
  // An agent with several memories has a folder of them.
  const several = await needPath(folder, 'agent/memory', BAD_PATH);
  if ((await exists(target)) || (await exists(several))) return EXISTS;
  const done = { written: true, backend, path: MEMORY };
  // Any backend other than `file` goes on to the reference files below.
  if (backend === 'file') {
    const memory = moduleText({
      imports: { defineMemory: 'eve/memory', fileMemory: 'eve/memory/file' },
      define: 'defineMemory',
      fields: { description: text(description), provider: 'fileMemory()' },
    });
    return (await writeNew(target, memory)) ? done : EXISTS;
  }

  const [memory, remember] = await Promise.all([
    readReference(folder, MEMORY_REFERENCE),
    readReference(folder, REMEMBER_REFERENCE),
  ]);
  // Compared with `undefined`, so an empty reference file still counts as there. Nothing has been
  // written at this point.
  if (memory === undefined || remember === undefined) {
    const detail = `This app is missing ${MEMORY_REFERENCE} or ${REMEMBER_REFERENCE}. It may have been generated from an older template.`;
    return { written: false, skipped: 'reference-missing', detail };
  }
  const tool = await needPath(folder, REMEMBER, BAD_PATH);
  // Asked before the memory is written, so that a tool already there doesn't leave a memory
  // without its counterpart.
  if (await exists(tool)) return { ...EXISTS, detail: `${REMEMBER} already exists.` };
  // With its quotes, whichever the template has: the text brings its own.
  const filled = memory.replace(/(["'`])__DESCRIPTION__\1/, () => text(description));
  if (!(await writeNew(target, filled))) return EXISTS;
  // If this throws, the new memory goes too; otherwise the next call would find it and answer
  // `already-exists`.
  await orRemove(target, () => writeNew(tool, remember));
  return done;
}

/** What was only begun would pass for the whole of it from now on. */
async function orRemove(begun: string, goOn: () => Promise<unknown>): Promise<void> {
  try {
    await goOn();
  } catch (error) {
    // `recursive` is for a subagent's folder, and a failed removal is swallowed so that the caller
    // gets the first error.
    await rm(begun, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
}

/**
 * Gives `undefined` both for a path that can't be resolved and for any failed read, which the
 * caller reports as `reference-missing`.
 */
async function readReference(folder: string, relative: string): Promise<string | undefined> {
  const path = await safeJoin(folder, relative);
  return path ? readFile(path, 'utf8').catch(() => undefined) : undefined;
}
