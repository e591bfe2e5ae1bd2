import { describeError, networkErrorCode } from './error-net.pure';

/** A fault in a poll or a request handler comes back at once: the box must not. */
const MAX_DISTINCT_DIALOGS = 3;
const shown = new Set<string>();

export type FaultOrigin = 'exception' | 'promise rejection';

export interface ErrorNetOptions {
  presentFatal(title: string, message: string): void;
  log?(line: string): void;
}

/**
 * The last handler for what nobody caught. Whatever arrives here lacks a handler further up;
 * the net turns that into a log line, and shows a real fault once.
 */
export function installMainProcessErrorHandlers(options: ErrorNetOptions): () => void {
  const onException = (error: unknown) => void handleMainProcessError(error, 'exception', options);
  const onRejection = (error: unknown) => void handleMainProcessError(error, 'promise rejection', options);
  // The terminal that the app was started from can be gone. Saying so there would fail again, without end.
  const outputs = [process.stdout, process.stderr];
  const onLostOutput = () => {};
  for (const output of outputs) output.on('error', onLostOutput);
  process.on('uncaughtException', onException);
  process.on('unhandledRejection', onRejection);
  return () => {
    for (const output of outputs) output.off('error', onLostOutput);
    process.off('uncaughtException', onException);
    process.off('unhandledRejection', onRejection);
  };
}

/** True when the error was only a connection that did not happen. */
export function handleMainProcessError(
  error: unknown,
  origin: FaultOrigin,
  { presentFatal, log = console.error }: ErrorNetOptions,
): boolean {
  const description = describeError(error);
  const code = networkErrorCode(error);
  if (code) {
    log(`[main] ignoring ${code} from ${origin}: ${description}`);
    return true;
  }

  log(`[main] uncaught ${origin}: ${description}`);
  const stack = error instanceof Error ? error.stack : undefined;
  if (stack) log(stack);

  const signature = `${origin}|${description}`;
  if (!shown.has(signature) && shown.size < MAX_DISTINCT_DIALOGS) {
    shown.add(signature);
    presentFatal('A problem occurred', `${description}\n\n${stack ?? ''}`);
  }
  return false;
}

/** For tests: faults count as not yet shown again. */
export function resetFatalPresentationBudget(): void {
  shown.clear();
}
