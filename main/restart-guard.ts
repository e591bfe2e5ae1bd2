import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** With this exit code the development page server asks a supervisor to start it again. */
const RESTART_EXIT_CODE = 77;

/**
 * The development page server runs inside this process and ends it when its memory grows too large.
 * Nobody would start the app again, so the wish is answered with a collection instead.
 */
export function ignoreRestartForMemory(): void {
  const exit = process.exit.bind(process);
  process.exit = ((code?: number) => {
    if (code !== RESTART_EXIT_CODE) return exit(code);
    console.warn(
      '[Brimlet] The development page server asked to restart for memory. It runs inside this process, ' +
        'and exiting would close the app: collecting garbage instead.',
    );
    collectGarbage();
  }) as typeof process.exit;
}

function collectGarbage(): void {
  try {
    setFlagsFromString('--expose-gc');
    runInNewContext('gc')();
  } catch {
    // The warning stands alone.
  } finally {
    setFlagsFromString('--no-expose-gc');
  }
}
