/*
 * Keeps a project's sub-agents on disk, one folder each under the project's `agents`, with the
 * record in `config.json` and the text files, skills and picture beside it. Callers pass ids;
 * `subAgentFolder` turns them into the folder that the other functions work in. Nothing is held in
 * memory, so each call sees what lies on disk at that moment. Setting up an agent writes its files
 * but no record, so it shows in the list only once `saveSubAgent` has run.
 */
import { mkdir, readFile, rm } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { AgentFileInfo } from '@/common/channels/workspace';
import { isRecord } from '@/common/daemon/json.pure';
import { mimeTypeOf, PICTURES } from '@/common/files/mime-types.pure';
import { readAs } from '@/common/records/schema';
import { WorkspaceSubAgent } from '@/common/records/workspace-agent';
import { readJsonFile, writeJsonFile } from '@/system/json-file';
import { writeWholeFile } from '@/system/whole-file';
import {
  agentFilesIn,
  below,
  createFromTemplate,
  describeFiles,
  makeFolders,
  readFileOf,
  workspaceProjectFolder,
  writeFileOf,
} from './agent-files';
import { AGENT_FILES, GUIDE } from './templates';

const FOLDERS = ['workspace', 'outputs', 'skills', 'memory'];

const agentsFolder = (projectId: string) => join(workspaceProjectFolder(projectId), 'agents');

/**
 * Throws for an id such as `..`, which would otherwise name the project itself; the async callers
 * pass that on as a rejection, before they touch a file.
 */
export const subAgentFolder = (projectId: string, agentId: string) => below(agentsFolder(projectId), agentId);

const recordPath = (folder: string) => join(folder, 'config.json');

/** The specialists of a project, the newest first. A folder without a readable record is none. */
export async function listSubAgents(projectId: string): Promise<WorkspaceSubAgent[]> {
  const folder = agentsFolder(projectId);
  const entries = await agentFilesIn(folder);
  const records = await Promise.all(
    entries.filter((entry) => entry.isDirectory()).map(({ name }) => readRecord(join(folder, name))),
  );
  // The dates are compared as text, which gives the order of time as long as all are ISO strings
  // of one form.
  return records.filter((record) => record !== null).sort((a, b) => b.createdAt.localeCompare(a.createdAt));
}

export const getSubAgent = async (projectId: string, agentId: string): Promise<WorkspaceSubAgent | null> =>
  readRecord(subAgentFolder(projectId, agentId));

/** An agent is known by its folder, also when somebody copied that. */
async function readRecord(folder: string): Promise<WorkspaceSubAgent | null> {
  const stored = await readJsonFile(recordPath(folder));
  // The folder's name replaces the stored id: `agents/eve/config.json` holding the id `ada` is
  // read as `eve`. The check comes before the spread, as spreading an array or null would also
  // give an object.
  return (isRecord(stored) && readAs(WorkspaceSubAgent, { ...stored, id: basename(folder) })) || null;
}

/**
 * The record's own id chooses the folder, so a record saved under a changed id lands in another
 * folder and the old one stays.
 */
export const saveSubAgent = async (projectId: string, record: WorkspaceSubAgent): Promise<void> =>
  writeJsonFile(recordPath(subAgentFolder(projectId, record.id)), record);

/** Removes all that the agent has on this computer, its files and skills included. */
export const deleteSubAgent = async (projectId: string, agentId: string): Promise<void> =>
  rm(subAgentFolder(projectId, agentId), { recursive: true, force: true });

/** Gives a new agent its folder and the files it begins with. What is there already stays as it is. */
export async function initializeSubAgent(
  projectId: string,
  agentId: string,
  name: string,
  domain: string,
): Promise<void> {
  const folder = subAgentFolder(projectId, agentId);
  const words: Record<string, string> = { '{agentName}': name, '{domain}': domain };
  // Both words are filled in by one pass and through a function, so a name is taken literally:
  // `Ada {domain} $&` keeps its braces and its `$&`.
  const fillIn = (text: string) => text.replace(/\{(agentName|domain)\}/g, (word) => words[word] ?? word);
  await makeFolders(folder, FOLDERS);
  for (const filename of [...AGENT_FILES['sub-agent'].map((kind) => kind.filename), GUIDE]) {
    await createFromTemplate(folder, 'sub-agent', filename, fillIn);
  }
  console.log('[Workspace] Initialized sub-agent:', `${name} (${agentId})`);
}

export const listSubAgentFiles = async (projectId: string, agentId: string): Promise<AgentFileInfo[]> =>
  describeFiles(subAgentFolder(projectId, agentId), 'sub-agent');

/**
 * A missing file of the set is answered with its template, where places such as `{agentName}` are
 * still unfilled.
 */
export const readSubAgentFile = async (
  projectId: string,
  agentId: string,
  filename: string,
): Promise<string> => readFileOf(subAgentFolder(projectId, agentId), 'sub-agent', filename);

export const writeSubAgentFile = async (
  projectId: string,
  agentId: string,
  filename: string,
  content: string,
): Promise<void> => writeFileOf(subAgentFolder(projectId, agentId), filename, content);

/** Takes a picture as the agent's own and answers where it lies now. */
export async function copySubAgentImage(projectId: string, agentId: string, source: string): Promise<string> {
  const folder = subAgentFolder(projectId, agentId);
  // `Photo.JPG` becomes `avatar.jpg`; a source without an ending becomes `avatar.png`.
  const path = join(folder, `avatar${extname(source).toLowerCase() || '.png'}`);
  await mkdir(folder, { recursive: true });
  // Written before the other pictures go, so a source that can't be read leaves the former picture
  // in place.
  await writeWholeFile(path, await readFile(source));
  // The one before it may have another ending.
  const others = PICTURES.map((ending) => join(folder, `avatar.${ending}`)).filter((other) => other !== path);
  await Promise.all(others.map((other) => rm(other, { force: true })));
  return path;
}

export async function readSubAgentImageAsDataUrl(projectId: string, agentId: string): Promise<string | null> {
  const folder = subAgentFolder(projectId, agentId);
  // The first ending that can be read wins, which is why copying removes the others. A failed read
  // counts as no picture.
  for (const ending of PICTURES) {
    const name = `avatar.${ending}`;
    const image = await readFile(join(folder, name)).catch(() => undefined);
    if (image) return `data:${mimeTypeOf(name)};base64,${image.toString('base64')}`;
  }
  return null;
}
