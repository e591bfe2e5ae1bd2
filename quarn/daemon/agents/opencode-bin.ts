import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { agentPathEnv } from '@/quarn/cli/agent-path';
import { runAgentTool } from '@/quarn/cli/run-agent-tool';
import { devOnlyEnv } from '@/system/dev-only-env';
import { type Installation, installation } from '@/system/installation';
import { ttlCache } from '@/system/ttl-cache';

/**
 * The managed models must work for someone who never installed an agent tool, so the app ships its own
 * copy of the program they run on, and every turn on that program uses the copy found here.
 */
export interface OpencodeProgram {
  path: string;
  source: 'override' | 'bundled' | 'system';
  version: string;
}

export const NO_OPENCODE_MESSAGE =
  "Brimlet can't find the tools it uses to run Brimlet-managed models. Reinstalling Brimlet should fix it.";

const PACKAGED_DIR = 'opencode';
/** The package gives its program this name on every platform. */
const EXE_NAME = 'opencode.exe';
const PROBE_TIMEOUT_MS = 5_000;

const program = ttlCache<void, OpencodeProgram | null>(Number.POSITIVE_INFINITY, resolve);

/**
 * Looks for the program until there is one, without holding anything up. Await it before a turn or a
 * probe; the daemon calls it at its start, so that the answer is there when the first turn comes.
 */
export async function findOpencode(): Promise<OpencodeProgram | null> {
  const found = await program.get();
  // It may be installed while Brimlet runs.
  if (!found) program.forget();
  return found;
}

/** What `findOpencode` found; null before it has ended and where there is no program. */
export const opencodeBin = (): OpencodeProgram | null => program.peek() ?? null;

/** The program to start. Without one it fails as an ordinary "not found". */
export const opencodePath = (): string => opencodeBin()?.path ?? 'opencode';

export const resetOpencodeBinCache = (): void => program.forget();

async function resolve(): Promise<OpencodeProgram | null> {
  const candidates = [
    [devOnlyEnv('BRIMLET_OPENCODE'), 'override'],
    [await bundledOpencodePath(), 'bundled'],
    ['opencode', 'system'],
  ] as const;
  for (const [path, source] of candidates) {
    // Existing is not enough: a copy for another platform exists and can't run.
    const version = path && (await probe(path));
    if (path && version) return { path, source, version };
  }
  return null;
}

async function probe(path: string): Promise<string | undefined> {
  const { ok, stdout } = await runAgentTool(path, ['--version'], {
    env: await agentPathEnv(),
    timeoutMs: PROBE_TIMEOUT_MS,
    maxChars: 10_000,
  });
  return ok ? stdout.trim() || undefined : undefined;
}

/** The copy that ships with the app, or the one a checkout has among its dependencies. */
export async function bundledOpencodePath(
  { isPackaged, resourcesPath = '', cwd = process.cwd() }: Installation & { cwd?: string } = installation(),
): Promise<string | null> {
  const folder = isPackaged ? join(resourcesPath, PACKAGED_DIR) : join(cwd, 'node_modules/opencode-ai/bin');
  const path = join(folder, EXE_NAME);
  return (await isFile(path)) ? path : null;
}

const isFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );
