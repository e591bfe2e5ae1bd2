import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { dirname, join, sep } from 'node:path';
import { onceBuilt } from '@/common/workspace/coming-commands';
import { resolveBundle } from '@/quarn/cli/cli-bundle';
import { shippedFile } from '@/system/installation';
import { resolveInside } from '@/system/safe-path';
import { writeWholeFileSync } from '@/system/whole-file';
import { type AgentDocsContext, renderAppAgentsMd } from './agent-docs-text.pure';

/**
 * What agents read in the folders of a project. Brimlet renews its own files there and never touches one that somebody
 * has changed: each ends with a stamp of its text, and only a text that still fits its stamp is Brimlet's.
 */

type Outcome = 'created' | 'refreshed' | 'unchanged' | 'kept';

const STAMP = /\n<!-- brimlet:generated ([0-9a-f]{12}) -->\n$/;

const fingerprint = (body: string) => createHash('sha256').update(body, 'utf8').digest('hex').slice(0, 12);

/** Without a pause between reading and writing, so that an edit can't fall in between. */
export function writeGenerated(target: string, content: string): Outcome {
  // Git for Windows changes the ends of all lines that it checks out: in these folders, and in Brimlet's own sources.
  const body = content.replaceAll('\r\n', '\n');
  try {
    const found = readIfThere(target)?.replaceAll('\r\n', '\n');
    if (found !== undefined) {
      const [stamp, digits] = STAMP.exec(found) ?? [];
      const text = stamp && found.slice(0, -stamp.length);
      if (text === undefined || fingerprint(text) !== digits) return 'kept';
      if (text === body) return 'unchanged';
    }
    mkdirSync(dirname(target), { recursive: true });
    writeWholeFileSync(target, `${body}\n<!-- brimlet:generated ${fingerprint(body)} -->\n`);
    return found === undefined ? 'created' : 'refreshed';
  } catch {
    return 'kept';
  }
}

function readIfThere(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return undefined;
    throw error;
  }
}

export interface AgentDocFile {
  /** Below the app's folder, with forward slashes. */
  rel: string;
  content: string;
}

/** The skills that ship with the app. That of the `brimlet` command comes with the command, and so fits its version. */
export function agentDocFiles(): AgentDocFile[] {
  const command = resolveBundle()?.skillMd;
  const own = ['qel', onceBuilt('@brimlet/app', 'brimlet-sdk')].filter(Boolean);
  return [
    ...(command ? [{ rel: 'brimlet/SKILL.md', path: command }] : []),
    ...own.flatMap((skill) => {
      const folder = shippedFile('agent-docs', skill);
      return folder === undefined ? [] : filesBelow(folder, skill);
    }),
  ].map(({ rel, path }) => ({ rel: `.claude/skills/${rel}`, content: readFileSync(path, 'utf8').trimEnd() }));
}

const filesBelow = (folder: string, skill: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.md'))
    .sort()
    .map((name) => ({ rel: `${skill}/${name.split(sep).join('/')}`, path: join(folder, name) }));

export interface WrittenDocs {
  /** Paths that were not there before. */
  written: string[];
  refreshed: string[];
}

/** A link that leads out of the folder is the owner's, and nothing is written through it. */
async function writeAll(folder: string, files: readonly AgentDocFile[]): Promise<WrittenDocs> {
  const done: WrittenDocs = { written: [], refreshed: [] };
  if (!existsSync(folder)) return done;
  for (const { rel, content } of files) {
    const path = join(...rel.split('/'));
    const target = await resolveInside(folder, path);
    const outcome = target ? writeGenerated(target, content) : 'kept';
    if (outcome === 'created') done.written.push(path);
    if (outcome === 'refreshed') done.refreshed.push(path);
  }
  return done;
}

/** Without `about` the note on the app itself stays as it is. */
export const writeAgentDocs = (appDir: string, about?: AgentDocsContext): Promise<WrittenDocs> =>
  writeAll(appDir, [
    ...agentDocFiles(),
    ...(about ? [{ rel: 'AGENTS.md', content: renderAppAgentsMd(about) }] : []),
  ]);

/** The same skills for whoever works in the folder of the whole project. */
export async function writeProjectSkills(projectDir: string): Promise<void> {
  await writeAll(projectDir, agentDocFiles()).catch(() => {});
}
