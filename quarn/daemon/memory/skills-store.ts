import type { Dirent } from 'node:fs';
import { open, readdir, readFile, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { extname, join, sep } from 'node:path';
import { extensionOf } from '@/common/files/extensions.pure';
import { mimeTypeOf, PICTURES } from '@/common/files/mime-types.pure';
import { parseSkillFrontmatter, splitFrontmatter } from '@/common/workspace/front-matter.pure';
import type { SkillDetail, SkillFile } from '@/common/workspace/skill-detail';
import { isInside, resolveInside } from '@/system/safe-path';
import { walkFolder } from '@/system/walk-folder';
import { isSkillName, skillPlaces, skillsFolder } from './skill-index';

/**
 * The skills on this computer: folders with a `SKILL.md`, of a project or of the user. They are somebody else's
 * instructions and act with the agent's access, so a person can read what is inside before trusting one.
 */

export type SkillFileView = { image: string; truncated: false } | { text: string; truncated: boolean };

const MAX_BODY_CHARS = 200_000;
const MAX_ENTRIES = 400;
const MAX_DEPTH = 6;
const MAX_IMAGE_BYTES = 4 * 1024 * 1024;
const MAX_TEXT_BYTES = 120_000;

const EXECUTABLE: ReadonlySet<string> = new Set(
  '.sh .bash .zsh .py .rb .pl .js .mjs .cjs .ts .php .ps1 .bat .cmd .command'.split(' '),
);

/** The names that can be used in a project, by name. */
export async function discoverSkills(projectDir?: string): Promise<string[]> {
  const names = await Promise.all(skillPlaces(projectDir).map((place) => listSkills(place)));
  return [...new Set(names.flat())].sort((a, b) => a.localeCompare(b));
}

export const listSkillsUnder = (base: string) => listSkills(skillsFolder(base));

async function listSkills(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const isSkill = await Promise.all(
    entries.map(async (entry) => {
      if (!entry.isDirectory()) return false;
      return (await statOf(join(folder, entry.name, 'SKILL.md')))?.isFile();
    }),
  );
  return entries.filter((_, i) => isSkill[i]).map(({ name }) => name);
}

const statOf = (path: string) => stat(path).catch(() => undefined);

/** A skill's folder. The project's copy wins over the user's. */
async function skillDir(name: string, projectDir?: string): Promise<string | null> {
  if (!isSkillName(name)) return null;
  for (const place of skillPlaces(projectDir)) {
    const folder = join(place, name);
    if ((await statOf(folder))?.isDirectory()) return folder;
  }
  return null;
}

export async function readSkillDetail(name: string, projectDir?: string): Promise<SkillDetail | null> {
  const path = await skillDir(name, projectDir);
  if (!path) return null;
  const text = await readFile(join(path, 'SKILL.md'), 'utf8').catch(() => '');
  const shown = text.slice(0, MAX_BODY_CHARS);
  const files = await filesOf(path);
  return {
    name,
    path,
    global: isInside(skillsFolder(homedir()), path),
    description: parseSkillFrontmatter(shown).description,
    body: splitFrontmatter(shown).body,
    files,
    bytes: files.reduce((sum, { bytes }) => sum + bytes, 0),
    hasExecutable: files.some(
      ({ rel, directory }) => !directory && EXECUTABLE.has(extname(rel).toLowerCase()),
    ),
  };
}

/** A folder as it is drawn: each folder followed by what is in it. Links lead elsewhere and are left out. */
async function filesOf(folder: string): Promise<SkillFile[]> {
  const files: SkillFile[] = [];
  const order = (a: Dirent, b: Dirent) => a.name.localeCompare(b.name);
  for await (const { path: rel, entry } of walkFolder(folder, { order, deepest: MAX_DEPTH })) {
    if (files.length >= MAX_ENTRIES) break;
    if (entry.isDirectory()) files.push({ rel, bytes: 0, directory: true });
    else if (entry.isFile())
      files.push({ rel, bytes: (await statOf(join(folder, rel)))?.size ?? 0, directory: false });
  }
  return files;
}

/** One file of a skill to look at; null for what isn't there, lies elsewhere, or has nothing to show. */
export async function readSkillFile(
  name: string,
  rel: string,
  projectDir?: string,
): Promise<SkillFileView | null> {
  const folder = await skillDir(name, projectDir);
  const path = folder && (await resolveInside(folder, rel));
  if (!path?.startsWith(folder + sep)) return null;
  const size = (await statOf(path))?.size ?? 0;
  const isImage = PICTURES.includes(extensionOf(path)) && size <= MAX_IMAGE_BYTES;
  const bytes = await readHead(path, isImage ? MAX_IMAGE_BYTES : MAX_TEXT_BYTES).catch(() => null);
  if (!bytes) return null;
  if (isImage) {
    return { image: `data:${mimeTypeOf(path)};base64,${bytes.toString('base64')}`, truncated: false };
  }
  if (bytes.subarray(0, 1_024).includes(0)) return null;
  // As a stream, so that a letter cut in two at the end isn't shown as a wrong one.
  const text = new TextDecoder().decode(bytes, { stream: true });
  return { text, truncated: size > MAX_TEXT_BYTES };
}

async function readHead(path: string, maxBytes: number): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(maxBytes), position: 0 });
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
