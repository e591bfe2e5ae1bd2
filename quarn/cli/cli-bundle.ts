import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { type Installation, installation } from '@/system/installation';
import { npmCliSource, npmPackageDir } from './npm-cli';

/** One copy of the `brimlet` tool with the texts that teach agents to use it. */
export interface CliBundle {
  cliScript: string;
  skillMd: string;
  agentsMd: string;
  /** Shipped with the app, fetched from a registry, or built in this checkout. */
  source: 'resources' | 'npm' | 'dev';
  root: string;
}

/** The copy to install. Only a complete one counts: the teaching texts belong to their tool's version. */
export function resolveBundle(
  { isPackaged, resourcesPath }: Installation = installation(),
): CliBundle | undefined {
  const npm = npmCliSource();
  return [
    resourcesPath && fromRoot(join(resourcesPath, 'brimlet-cli'), 'resources'),
    npm && fromRoot(npmPackageDir(npm), 'npm'),
    !isPackaged && fromRoot(join(process.cwd(), 'resources', 'brimlet-cli'), 'dev'),
  ].find((bundle): bundle is CliBundle => Boolean(bundle) && isCompleteBundle(bundle as CliBundle));
}

function fromRoot(root: string, source: CliBundle['source']): CliBundle {
  const inPackage = source === 'npm';
  return {
    cliScript: join(root, inPackage ? 'dist/index.js' : 'index.js'),
    skillMd: join(root, inPackage ? 'skills/brimlet/SKILL.md' : 'SKILL.md'),
    agentsMd: join(root, 'AGENTS.md'),
    source,
    root,
  };
}

function isCompleteBundle({ cliScript, skillMd, agentsMd }: CliBundle): boolean {
  return [cliScript, skillMd, agentsMd].every((path) => existsSync(path));
}
