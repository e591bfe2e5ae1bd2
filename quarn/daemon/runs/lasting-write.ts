import { setTimeout as sleep } from 'node:timers/promises';
import type { UpstreamResult } from '@/quarn/daemon/server/upstream';

const LONGEST_OUTAGE_MS = 10 * 60_000;
const RETRY_MS = 1_000;
const ANSWER_MS = 30_000;

/**
 * Writes a record of a run. An agent says everything only once, so a network that is gone for a while is waited for.
 * Gives what the backend answered, or nothing when it refused.
 */
export async function lastingWrite(
  write: (signal: AbortSignal) => Promise<UpstreamResult>,
): Promise<unknown> {
  for (const until = Date.now() + LONGEST_OUTAGE_MS; ; await sleep(RETRY_MS, undefined, { ref: false })) {
    const signal = AbortSignal.timeout(ANSWER_MS);
    try {
      const result = await write(signal);
      if (result.ok) return result.data ?? null;
      // What has perhaps arrived would stand there twice.
      if (result.errorCode !== 'not_connected' || signal.aborted || Date.now() > until) return undefined;
    } catch {
      return undefined;
    }
  }
}
