import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord } from '@/common/daemon/json.pure';
import { plural } from '@/common/text/title-case.pure';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

/**
 * What every new turn in a folder should know without finding out again: how the work is checked here, and what was
 * done last. The daemon writes it down at the end of each turn from what it knows anyway; no agent is asked to. It
 * lies in the folder, moves with it, and may be deleted by hand.
 */
export interface ProjectMemory {
  /** Names of the checks, sorted. */
  checks?: string[];
  /** Newest first. */
  recent: ProjectMemoryEntry[];
}

export interface ProjectMemoryEntry {
  title: string;
  role: string;
  app?: string;
  outcome: 'done' | 'failed' | 'unproven';
  /** How many files changed. */
  files?: number;
  /** The day in UTC, `YYYY-MM-DD`. */
  at: string;
}

const MAX_ENTRIES = 12;
const MAX_AGE_DAYS = 90;
const DAY_MS = 86_400_000;

const WHERE_MEMORY_LIVES =
  'WHERE TO PUT WHAT YOU LEARN: use `brimlet memory`. It is this project\'s own store: the owner reads it in the Memory tab, and the next agent is given it. Keep what you found out or settled on the way with `brimlet memory add "<what you decided and why>"`; the note is one quoted argument, there are no further flags. Before you investigate something again, read what is known with `brimlet memory search "<topic>"`. Don\'t make another memory service (a hosted one, or any MCP memory server) the main place: what is written there is invisible here and to everyone else, and stops being memory when your run ends.';

const memoryFile = (folder: string) => join(folder, '.brimlet', 'memory', 'project.json');
const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);

export async function readProjectMemory(folder: string): Promise<ProjectMemory> {
  return memoryIn(await readJsonFile(memoryFile(folder)));
}

function memoryIn(stored: unknown): ProjectMemory {
  const { checks, recent } = isRecord(stored) ? stored : {};
  return {
    ...(Array.isArray(checks) && { checks: checks.filter((name) => typeof name === 'string') }),
    recent: (Array.isArray(recent) ? recent : []).filter(
      (entry): entry is ProjectMemoryEntry =>
        isRecord(entry) && typeof entry.at === 'string' && typeof entry.title === 'string',
    ),
  };
}

/** Costs later turns their briefing when it can't be written, and nobody else anything. */
export async function rememberStepOutcome(
  folder: string,
  entry: Omit<ProjectMemoryEntry, 'at'> & { at?: string },
  now = Date.now(),
): Promise<void> {
  const { title, role, app, outcome, files, at = dayOf(now) } = entry;
  const added: ProjectMemoryEntry = {
    title,
    role,
    ...(app && { app }),
    outcome,
    ...(files && { files }),
    at,
  };
  const oldest = dayOf(now - MAX_AGE_DAYS * DAY_MS);
  await change(folder, (memory) => ({
    ...memory,
    recent: [added, ...memory.recent].filter((known) => known.at >= oldest).slice(0, MAX_ENTRIES),
  }));
}

export async function rememberChecks(folder: string, names: readonly string[]): Promise<void> {
  const checks = [...new Set(names)].sort();
  const known = (await readProjectMemory(folder)).checks ?? [];
  // After every turn the same: writing it again would only show up as a change of the project.
  if (checks.join('\n') !== known.join('\n')) await change(folder, (memory) => ({ ...memory, checks }));
}

async function change(folder: string, update: (memory: ProjectMemory) => ProjectMemory): Promise<void> {
  try {
    if (!folder || !(await stat(folder)).isDirectory()) return;
    await updateJsonFile(memoryFile(folder), (stored) => update(memoryIn(stored)));
  } catch {
    // No folder, or one that can't be written.
  }
}

/** Always says where memory lives, also when there is none yet. */
export async function projectMemoryBlock(folder: string): Promise<string> {
  const { checks = [], recent } = await readProjectMemory(folder);
  return [
    checks.length > 0 &&
      `HOW THIS PROJECT IS CHECKED: ${checks.join(', ')}. Run \`brimlet verify\` rather than working out the commands yourself.`,
    recent.length > 0 &&
      'RECENTLY IN THIS PROJECT (newest first) — so you do not redo, re-investigate or contradict work that is already finished:',
    ...recent.map(memoryLine),
    WHERE_MEMORY_LIVES,
  ]
    .filter(Boolean)
    .join('\n');
}

function memoryLine({ at, app, title, role, outcome, files }: ProjectMemoryEntry): string {
  const changed = files ? `, ${plural(files, 'file')}` : '';
  return `  - ${at}${app ? ` [${app}]` : ''} ${title} — ${role}, ${outcome}${changed}`;
}
