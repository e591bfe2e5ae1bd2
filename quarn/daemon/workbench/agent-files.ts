import type { Dirent } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { resolveInside } from '@/system/safe-path';
import { type AgentFiles, type Sources, stemsIn } from './agent-shape';
import { readAppFile } from './app-file';

/** Reads an agent's files as far as its shape needs them. What can't be read counts as absent. */

/** A folder that something has filled is still answered at once. */
const MAX_ENTRIES = 200;
const MAX_NESTED_ENTRIES = 50;

export async function readAgentFiles(folder: string): Promise<AgentFiles> {
  const paths = await listAgentFiles(folder);
  const read = (...path: string[]) => readAppFile(folder, join('agent', ...path));
  /** The sources of what a folder holds, each at the first of its places that has one. */
  const sourcesOf = async (dir: string, names: string[], ...places: ((name: string) => string)[]) => {
    const sources = new Map<string, string>();
    for (const name of names) {
      for (const place of places) {
        const source = await read(dir, place(name));
        if (!source) continue;
        sources.set(name, source);
        break;
      }
    }
    return sources;
  };
  const flat = (dir: string) => sourcesOf(dir, stemsIn(paths, dir, '.ts'), (name) => `${name}.ts`);

  const memorySources = await flat('memory');
  const single = await read('memory.ts');
  if (single) memorySources.set('default', single);
  return {
    paths,
    memorySources,
    instructions: await read('instructions.md'),
    config: await read('agent.ts'),
    toolSources: await flat('tools'),
    connectionSources: await flat('connections'),
    subagentSources: await sourcesOf('subagents', stemsIn(paths, 'subagents'), (id) => join(id, 'agent.ts')),
    skillSources: await sourcesOf(
      'skills',
      stemsIn(paths, 'skills'),
      (name) => `${name}.md`,
      (name) => join(name, 'SKILL.md'),
    ),
    scheduleSources: await readNestedSources(folder, join('agent', 'schedules'), '.ts'),
    evalSources: await readNestedSources(folder, 'evals', '.eval.ts'),
  };
}

/** Two levels hold the whole layout; an empty folder counts too. */
async function listAgentFiles(folder: string): Promise<string[]> {
  const paths: string[] = [];
  for (const entry of await entriesOf(folder, 'agent')) {
    if (!entry.isDirectory()) paths.push(entry.name);
    else {
      const inside = await entriesOf(folder, join('agent', entry.name));
      paths.push(`${entry.name}/`, ...inside.map(({ name }) => `${entry.name}/${name}`));
    }
    if (paths.length >= MAX_ENTRIES) break;
  }
  return paths.slice(0, MAX_ENTRIES);
}

/** Files with this ending, in the folder and in those right below it. */
async function readNestedSources(folder: string, dir: string, suffix: string): Promise<Sources> {
  const found: string[] = [];
  const add = (name: string) => name.endsWith(suffix) && found.push(name.slice(0, -suffix.length));
  for (const entry of await entriesOf(folder, dir)) {
    if (!entry.isDirectory()) add(entry.name);
    else for (const { name } of await entriesOf(folder, join(dir, entry.name))) add(`${entry.name}/${name}`);
    if (found.length >= MAX_NESTED_ENTRIES) break;
  }
  const sources = found
    .slice(0, MAX_NESTED_ENTRIES)
    .map(async (id) => [id, (await readAppFile(folder, join(dir, `${id}${suffix}`))) ?? ''] as const);
  return new Map((await Promise.all(sources)).filter(([, source]) => source));
}

async function entriesOf(folder: string, dir: string): Promise<Dirent[]> {
  const path = await resolveInside(folder, dir);
  const entries = path ? await readdir(path, { withFileTypes: true }).catch(() => []) : [];
  return entries.filter(({ name }) => !name.startsWith('.') && name !== 'node_modules');
}
