/*
 * Names the text files that a project and a sub-agent have, and reads the shipped text that each
 * begins with. The name of a set is both the key into `AGENT_FILES` and the folder its templates
 * are shipped in, so the table and the shipped files have to change together.
 */
import { readFile } from 'node:fs/promises';
import { shippedFile } from '@/system/installation';

/** What agents are told in files of their own, which they and their user go on writing. */
export interface AgentFileKind {
  /**
   * The name within the agent's folder, and also the one under which `readTemplate` looks for the
   * template.
   */
  filename: string;
  displayName: string;
  description: string;
}

/**
 * Also a folder name under `workspace-templates`, so renaming a value means moving its templates.
 */
export type TemplateSet = 'project' | 'sub-agent';

/**
 * Each row is read by position: file name, then the name shown, then the description. All three
 * are strings, so the compiler won't notice two that are swapped.
 */
const kinds = (...rows: [string, string, string][]): AgentFileKind[] =>
  rows.map(([filename, displayName, description]) => ({ filename, displayName, description }));

/** In the order in which they are shown. */
export const AGENT_FILES: Record<TemplateSet, AgentFileKind[]> = {
  project: kinds(
    ['AGENTS.md', 'Agents', 'Workspace rules, memory conventions, and safety guidelines'],
    ['SOUL.md', 'Soul', 'Agent personality and behavioral principles'],
    ['USER.md', 'User', 'User information, preferences, and timezone'],
    ['IDENTITY.md', 'Identity', 'Agent identity — name, creature, vibe, emoji'],
    ['TOOLS.md', 'Tools', 'Local environment notes — devices, SSH hosts, preferences'],
    ['HEARTBEAT.md', 'Heartbeat', 'Periodic check tasks and health monitoring'],
    ['BOOTSTRAP.md', 'Bootstrap', 'First-run onboarding (delete after setup)'],
    ['MEMORY.md', 'Memory', 'Long-term curated memory and insights'],
  ),
  'sub-agent': kinds(
    ['AGENTS.md', 'Agents', 'Workspace rules and safety guidelines for this agent'],
    ['IDENTITY.md', 'Identity', 'Agent name, role, and domain'],
    ['SOUL.md', 'Soul', 'Personality and behavioral principles'],
    ['USER.md', 'User', 'User information and preferences for this agent'],
    ['TOOLS.md', 'Tools', 'Available tools and capabilities'],
    ['INSTRUCTIONS.md', 'Instructions', 'Custom rules and instructions for this agent'],
    ['HEARTBEAT.md', 'Heartbeat', 'Periodic check tasks and health monitoring'],
    ['BOOTSTRAP.md', 'Bootstrap', 'First-run onboarding (delete after setup)'],
    ['MEMORY.md', 'Memory', 'Long-term curated memory'],
  ),
};

/** The guide to the folder; no file that anybody edits. */
export const GUIDE = 'DIRECTORY.md';

/** The text that such a file begins with. */
export async function readTemplate(set: TemplateSet, filename: string): Promise<string> {
  const path = shippedFile('workspace-templates', set, filename);
  // Without a shipped file there is no text to fall back on, so the caller gets an error that
  // names the file.
  if (!path) throw new Error(`Brimlet came without its template for ${filename}. Install it again.`);
  // The text comes back raw; places such as `{agentName}` are left for the caller to fill in.
  return readFile(path, 'utf8');
}
