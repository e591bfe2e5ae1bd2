import { access, mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { MAY_RUN } from '@/common/agents/looking.pure';
import { parseRecord } from '@/common/daemon/json.pure';
import { brimletFile } from '@/system/home-paths';
import { writeWholeFile } from '@/system/whole-file';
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
export async function lookingOnly(config: string | undefined, reports: boolean) {
  const shell = await restrictedShell();
  const bash = Object.fromEntries([
    // A "*" would keep the place that the user's own "*" has, in front of the user's other rules.
    ...rules('deny', ['**']),
    ...rules('allow', OPENCODE_READS),
    ...rules('deny', shell ? NOT_WITH : [...NOT_WITH, '*>*']),
    ...(reports ? rules('allow', ['brimlet *']) : []),
  ]);
  return {
    ...parseRecord(config ?? ''),
    ...(shell && { shell }),
    // What the owner attaches or points at may lie anywhere.
    agent: { plan: { permission: { edit: 'deny', task: 'deny', external_directory: 'allow', bash } } },
  };
}

/**
 * A shell that writes into no file, however a command is put together, and runs only what looks: OpenCode asks its rules about
 * programs, and not about what a shell does by itself, such as to set a variable.
 */
async function restrictedShell(): Promise<string | undefined> {
  const path = brimletFile('looking/rbash');
  for (const bash of ['/bin/bash', '/usr/bin/bash']) {
    if (!(await exists(bash))) continue;
    await mkdir(dirname(path), { recursive: true });
    const lines = [
      '#!/bin/sh',
      `brimlet ${MAY_RUN} "$@" && SHELL=${bash} exec ${bash} --restricted "$@"`,
      '',
    ];
    await writeWholeFile(path, lines.join('\n'), { mode: 0o755 });
    return path;
  }
  return undefined;
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  );
