/*
 * Writes a small plugin folder whose hook runs one `brimlet` command before Copilot uses a shell
 * tool, and returns the arguments that load it. Both files are written on each call, before the
 * arguments are handed out, so the folder they name is complete.
 */
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { MAY_RUN } from '@/common/agents/looking.pure';
import { cliSupportsFlag } from '@/quarn/cli/cli-flags';
import { brimletFile } from '@/system/home-paths';
import { writeWholeFile } from '@/system/whole-file';

/** An older version takes no plugins, and is held by its own rules alone. */
export async function lookingArgs(): Promise<string[]> {
  if (!cliSupportsFlag('copilot', '--plugin-dir')) return [];
  const folder = brimletFile('looking/copilot');
  const ask = `brimlet ${MAY_RUN}`;
  const hook = { type: 'command', matcher: 'bash|powershell', bash: ask, powershell: ask };
  // `writeWholeFile` gets a path inside `hooks`, and a folder left by an earlier call is no error
  // here.
  await mkdir(join(folder, 'hooks'), { recursive: true });
  const files = {
    'plugin.json': { name: 'brimlet-looking', version: '1.0.0', hooks: 'hooks/hooks.json' },
    'hooks/hooks.json': { version: 1, hooks: { preToolUse: [hook] } },
  };
  for (const [name, value] of Object.entries(files))
    await writeWholeFile(join(folder, name), JSON.stringify(value));
  return ['--plugin-dir', folder];
}
