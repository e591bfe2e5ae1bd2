/*
 * Finds out whether an app's analyses can run on this computer, and puts what is lacking into
 * sentences for the user. `describeRuntime` awaits the login shell's path, resolves the app's
 * Python and asks it for its version. The answer decides whether the libraries are tried at all,
 * and these results together with the sandbox check decide which notes are given.
 */
import type { RuntimeDescription } from '@/common/apps/analysis';
import { ensureLoginShellPath } from '@/quarn/cli/agent-path';
import { appRuntimeEnv } from '@/quarn/daemon/apps/project-runtime';
import { runProcess } from '@/system/run-process';
import { isConfined, resolvePython } from './python-sandbox';

/** What an analysis is taken to have. */
const LIBRARIES = ['pandas', 'matplotlib'];

/** Says beforehand why an analysis would fail here. */
export async function describeRuntime(appDir: string): Promise<RuntimeDescription> {
  await ensureLoginShellPath();
  const python = resolvePython(appDir);
  // Null means that the command failed. An import that works prints nothing and gives an empty
  // string, so callers compare with null instead of testing for truth.
  const probe = async (...args: string[]): Promise<string | null> => {
    const options = { cwd: appDir, env: appRuntimeEnv(appDir), timeoutMs: 8_000 };
    const { ok, stdout, stderr } = await runProcess(python, args, options);
    return ok ? (stdout + stderr).trim() : null;
  };
  const version = await probe('--version');
  const available = version !== null;
  const libraries = await Promise.all(
    LIBRARIES.map(async (name) => ({
      name,
      present: available && (await probe('-c', `import ${name}`)) !== null,
    })),
  );
  const sandboxed = await isConfined(appDir);
  const missing = libraries.filter(({ present }) => !present).map(({ name }) => name);
  const [are, them] = missing.length === 1 ? ['is', 'it'] : ['are', 'them'];
  // Without Python every library counts as missing, but only the first note appears, as the second
  // also asks for `available`.
  const notes = [
    !available &&
      'Python is not installed on this computer, so analyses cannot run here yet. Installing it from python.org is enough.',
    available &&
      missing.length > 0 &&
      `Python is here, but ${missing.join(' and ')} ${are} missing. The team can add ${them} to this app and install them.`,
    !sandboxed &&
      'On this operating system the analysis runs without an extra safety boundary — it can read and write the same files you can.',
  ].filter((note) => note !== false);
  return { python, available, version, libraries, sandboxed, notes };
}
