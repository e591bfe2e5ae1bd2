import { toDetectorId } from '@/common/agents/agent-ids.pure';
import { detectAgent } from '@/quarn/cli/agent-detector';
import type { RunError } from '@/quarn/daemon/agents/adapter-types';
import { isOutOfService } from '@/quarn/daemon/agents/agent-availability';
import { wireMcpFor } from '@/quarn/daemon/agents/mcp-wiring';
import { refreshConsoleFeed } from '@/quarn/daemon/server/local-work';
import { isHalted } from './active-runs';
import { type AttemptResult, asStoppedHalfway, runOnce } from './agent-attempt';
import { changedFiles } from './change-summary';
import { type LiveTurn, tell } from './live-turn';
import { wasBegunElsewhere } from './session-folders';
import { type AgentSlot, type Briefing, slotFor } from './turn-briefing';

const BROKE_OFF =
  'THIS WAS ASKED BEFORE AND BROKE OFF. Part of it may be done already: look first, go on from that, and do nothing twice.';

/**
 * Each request carries all that its session holds. One that is full, or broke off within a call, is refused from then on,
 * whatever is asked in it.
 */
const isSessionRefused = (error?: RunError): boolean =>
  error?.code === 'too_long' || (error?.code === 'failed' && /\b400\b/.test(error.detail ?? ''));

/**
 * The agent of one turn, whichever it turns out to be. An agent that can't start, or that ends without having done
 * anything, is replaced: first by itself in a fresh session, then by the backup. One that did some work never is,
 * because the next would do it again.
 */
export class TurnAgent {
  /** To be continued by the next attempt. */
  private session?: string;

  private constructor(
    private readonly turn: LiveTurn,
    private readonly briefing: Briefing,
    public slot: AgentSlot,
    private backup: AgentSlot | undefined,
  ) {
    this.session = turn.opts.resumeSessionId;
    this.use(slot);
  }

  /** Chooses the agent to begin with. */
  static async choose(turn: LiveTurn, main: AgentSlot, briefing: Briefing): Promise<TurnAgent> {
    const backup = slotFor(turn.opts, 'backup');
    const agent = new TurnAgent(turn, briefing, main, backup?.agentId === main.agentId ? undefined : backup);
    // It would change what lies in the other folder.
    if (agent.session && main.adapter.staysInFolder && (await wasBegunElsewhere(agent.session, turn.run.cwd)))
      agent.session = undefined;
    if (agent.backup && !(await detectAgent(toDetectorId(main.agentId)))?.installed) {
      const summary = "The chosen agent isn't installed on this computer.";
      await agent.failOver({ code: 'not_installed', summary });
    }
    return agent;
  }

  /** Does the turn's task. The result is the last attempt's. */
  async work(): Promise<AttemptResult> {
    const { turn } = this;
    const { prompt, isAgain } = turn.opts;
    let mayStartAfresh = Boolean(this.session);
    for (;;) {
      const result = await this.attempt(isAgain ? `${prompt}\n\n${BROKE_OFF}` : prompt);
      const isStuck = mayStartAfresh && isSessionRefused(result.error);
      // All that it said is that it can't work now.
      const isAway = this.backup !== undefined && isOutOfService(result.error?.code);
      if (isHalted(turn.control) || result.worked || (result.hadOutput && !isStuck && !isAway)) return result;
      if (await this.hasChanged(result)) {
        const isDone = result.error?.code === 'no_answer';
        return isDone ? { ...result, error: undefined, report: undefined } : asStoppedHalfway(result);
      }
      if (mayStartAfresh && !isAway && result.exitCode !== -1) {
        await tell(turn, "The last session couldn't be continued, so I'm starting a fresh session.");
        this.session = undefined;
      } else if (this.backup) {
        await this.failOver(result.error);
      } else return result;
      mayStartAfresh = false;
    }
  }

  /** Has the agent put its work right, in the session that knows what it was. */
  correct(task: string): Promise<AttemptResult> {
    return this.attempt(this.session ? task : `${this.turn.opts.prompt}\n\n${task}`);
  }

  fingerprint(): string {
    return this.briefing.fingerprint(this.slot);
  }

  private async attempt(task: string): Promise<AttemptResult> {
    const { slot, turn } = this;
    const wiring = wireMcpFor(slot.agentId, slot.servers);
    try {
      const unwired = wiring.wired ? [] : slot.servers;
      const prompt = await this.briefing.compose(slot, task, { unwired, goesOn: Boolean(this.session) });
      const result = await runOnce(turn, { ...slot, prompt, resumeSessionId: this.session, wiring });
      this.session = result.sessionId ?? this.session;
      return result;
    } finally {
      wiring.cleanup();
    }
  }

  /**
   * Whether one that said nothing did something all the same. It may have crashed in the middle: some tools report a command
   * only when it has ended. A failure that gives a reason or closes its turn has said all there is.
   */
  private async hasChanged({ exitCode, error, finished }: AttemptResult): Promise<boolean> {
    if (exitCode === -1 || error?.detail || (finished && exitCode !== 0)) return false;
    const { before } = this.turn;
    const changes = await Promise.all(before.map(({ folder, point }) => changedFiles(folder, point.ref)));
    return changes.flat().length > 0;
  }

  private async failOver(error?: RunError): Promise<void> {
    const { backup, turn } = this;
    if (!backup) return;
    // Whoever hit a limit isn't asked again for the next step.
    turn.services.noteAgentRun?.(this.slot.agentId, 'failed', error);
    const detail = error?.detail ? `\nDetails: ${error.detail}` : '';
    const why = error?.summary.replace(/[^.!?]$/, '$&.') ?? '';
    await tell(turn, `${why} I'm failing over to backup agent ${backup.agentId}.${detail}`.trim());
    this.backup = undefined;
    this.session = undefined;
    this.use(backup);
  }

  /** From here on the command center and every record name this agent. */
  private use(slot: AgentSlot): void {
    this.slot = slot;
    Object.assign(this.turn.run, { agent: slot.agentId, model: slot.model, effort: slot.effort });
    refreshConsoleFeed();
  }
}
