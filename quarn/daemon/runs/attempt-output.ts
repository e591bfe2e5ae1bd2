import type { ChildProcessWithoutNullStreams } from 'node:child_process';
import type { Socket } from 'node:net';
import { setTimeout as sleep } from 'node:timers/promises';
import { cutText } from '@/common/text/text-clamp.pure';
import type { AgentAdapter, ParsedEvent } from '@/quarn/daemon/agents/adapter-types';
import { isAnswering, providerRefusalIn } from '@/quarn/daemon/agents/agent-health.pure';
import { eachEvent, eachLine } from '@/quarn/daemon/agents/agent-output';
import { keepTail } from './run-errors.pure';

const PATIENCE_MS = 250;
/** One line must not push out all others, nor lose its own beginning. */
const MAX_LINE = 8_000;

/** Reads what an agent prints, from its start until nothing more comes. */
export class AttemptOutput {
  /** The end of its complaints. */
  stderr = '';
  /** What its provider keeps answering while it does nothing else. */
  refusal?: string;
  private isOpen = true;
  private readonly read: Promise<unknown>;

  constructor(
    private readonly child: ChildProcessWithoutNullStreams,
    adapter: AgentAdapter,
    onEvent: (event: ParsedEvent) => Promise<void> | undefined,
  ) {
    const complaints = eachLine(child.stderr, (line) => {
      this.stderr = keepTail(this.stderr, `${cutText(line, MAX_LINE)}\n`);
      this.refusal = providerRefusalIn(line) ?? this.refusal;
    });
    const events = eachEvent(child.stdout, adapter, (event, value) => {
      if (!this.isOpen) return undefined;
      // The rest of what came in pieces was said before its provider refused to go on.
      if (value === undefined) return onEvent({ ...event, errorText: this.refusal });
      const goesOn = event.assistantText || event.toolCall || isAnswering(value);
      this.refusal = goesOn ? undefined : (providerRefusalIn(value) ?? this.refusal);
      return onEvent(event);
    });
    this.read = Promise.allSettled([complaints, events]).then(() => {
      this.isOpen = false;
    });
  }

  bytesRead(): number {
    const { stdout, stderr } = this.child;
    return [stdout, stderr].reduce((sum, stream) => sum + ((stream as Partial<Socket>).bytesRead ?? 0), 0);
  }

  /**
   * Call it when the agent has ended. A server that it left running can hold its output open for ever, so the end of
   * that isn't waited for once nothing comes and nothing `isBehind`.
   */
  async finish(isBehind: () => boolean): Promise<void> {
    for (let seen = -1; this.isOpen && (seen !== this.bytesRead() || isBehind()); ) {
      seen = this.bytesRead();
      await Promise.race([this.read, sleep(PATIENCE_MS)]);
    }
    this.isOpen = false;
  }
}
