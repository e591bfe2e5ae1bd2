import type { RunError } from '@/quarn/daemon/agents/adapter-types';

/** How much an agent has printed, as its pipes count it. */
export interface Watched {
  bytesRead(): number;
  /** It waits for the owner: that time is nobody's fault. */
  isWaiting(): boolean;
  /** It has closed its answer: nothing is left for it but to end. */
  isDone(): boolean;
  /** How long it may go on asking a provider that has only refused since it last did anything. */
  patienceMs(): number | undefined;
}

export interface WatchLimits {
  idleMs: number;
  ceilingMs: number;
}

export const IDLE_LIMIT_MS = 20 * 60_000;
export const CEILING_MS = 90 * 60_000;
/** Some tools ask a provider that refuses them again and again, for ever. A missing sign-in doesn't pass by itself. */
export const patienceWith = ({ code }: RunError): number => (code === 'not_signed_in' ? 20_000 : 3 * 60_000);
/** Some never end after their last word, and would keep their owner's next message waiting. Others wait for a helper. */
const DONE_LIMIT_MS = 5 * 60_000;
const MAX_TICK_MS = 5_000;

/**
 * Gives an agent up that has gone quiet, or that works on without an end. Time is counted in ticks, not read from the
 * clock: while the computer sleeps, the agent does too. Returns the function that ends the watch.
 */
export function watchAttempt(
  watched: Watched,
  limits: WatchLimits,
  giveUp: (why: 'done' | 'idle' | 'ceiling' | 'refused') => void,
): () => void {
  const tick = Math.min(MAX_TICK_MS, limits.idleMs / 4, limits.ceilingMs / 4);
  let seen = watched.bytesRead();
  let idle = 0;
  let spent = 0;
  let refused = 0;
  const timer = setInterval(() => {
    const bytes = watched.bytesRead();
    if (watched.isWaiting()) idle = 0;
    else {
      idle = bytes === seen ? idle + tick : 0;
      spent += tick;
    }
    seen = bytes;
    const patience = watched.patienceMs();
    refused = patience === undefined ? 0 : refused + tick;
    const why =
      patience !== undefined && refused >= patience
        ? 'refused'
        : watched.isDone() && idle >= DONE_LIMIT_MS
          ? 'done'
          : idle >= limits.idleMs
            ? 'idle'
            : spent >= limits.ceilingMs
              ? 'ceiling'
              : undefined;
    if (!why) return;
    clearInterval(timer);
    giveUp(why);
  }, tick);
  timer.unref();
  return () => clearInterval(timer);
}

/** Why it was stopped, for the owner. */
export function giveUpMessage(why: 'idle' | 'ceiling', { idleMs, ceilingMs }: WatchLimits): string {
  const minutes = Math.round((why === 'idle' ? idleMs : ceilingMs) / 60_000);
  return why === 'idle'
    ? `This step went quiet for ${minutes} minutes, so I stopped it. Nothing it had already done was undone. Retry picks it back up.`
    : `This step ran for ${minutes} minutes without finishing, so I stopped it. Retry picks it back up, or tell me to break it into smaller pieces.`;
}
