import { access, symlink } from 'node:fs/promises';
import { parseRecord } from '@/common/daemon/json.pure';
import { brimletFile } from '@/system/home-paths';
import { OPENCODE_READS } from './agent-permissions';

/**
 * OpenCode's agent "plan" is refused the tools that edit and nothing else: its shell is free. Here it gets rules of its
 * own, which stand behind whatever the user allowed, because the last one that fits a command decides. Only what reads is
 * let through, and not with the options that make it write or run something.
 */
const NOT_WITH = ['git *--ou*', 'git *--ext*', 'rg *--pre*', 'rg *--hostname-bin*'];

const rules = (answer: 'allow' | 'deny', patterns: readonly string[]) =>
  patterns.map((pattern) => [pattern, answer] as const);

/**
 * The inline configuration of a run that may only look. One with a part in the project `reports` through `brimlet`.
 * Where there is no shell that refuses to write into files, no other command with a ">" is let through.
 */
export async function lookingOnly(config: string | undefined, reports: boolean): Promise<string> {
  const shell = await restrictedShell();
  const bash = Object.fromEntries([
    // A "*" would keep the place that the user's own "*" has, in front of the user's other rules.
    ...rules('deny', ['**']),
    ...rules('allow', OPENCODE_READS),
    ...rules('deny', shell ? NOT_WITH : [...NOT_WITH, '*>*']),
    ...(reports ? rules('allow', ['brimlet *']) : []),
  ]);
  return JSON.stringify({
    ...parseRecord(config ?? ''),
    ...(shell && { shell }),
    agent: { plan: { permission: { edit: 'deny', task: 'deny', bash } } },
  });
}

/** Bash writes into no file when it is started under this name, however a command is put together. */
async function restrictedShell(): Promise<string | undefined> {
  const link = brimletFile('rbash');
  for (const bash of ['/bin/bash', '/usr/bin/bash']) {
    if (!(await exists(bash))) continue;
    await symlink(bash, link).catch(() => {}); // It is there already.
    return (await exists(link)) ? link : undefined;
  }
  return undefined;
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );
