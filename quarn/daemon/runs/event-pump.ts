import { existsSync } from 'node:fs';
import { basename, resolve } from 'node:path';
import { printsNo } from '@/common/cards/ai-request';
import { firstText, isRecord } from '@/common/daemon/json.pure';
import { classifyArtifactKind, isDeliverableFile } from '@/common/files/deliverable-files.pure';
import type { RunStep, RunStepPatch, RunStepStatus } from '@/common/steps/run-records';
import { classifyStepResource } from '@/common/steps/step-resource.pure';
import { detectSubagentCommand, type SubagentCommand } from '@/common/steps/subagent-command.pure';
import type {
  ParsedEvent,
  ParsedToolCall,
  ParsedToolResult,
  ParsedUsage,
} from '@/quarn/daemon/agents/adapter-types';
import { isToldByBrimlet, unwrapShell } from '@/quarn/daemon/agents/command-titles.pure';
import { rememberObservedModels } from '@/quarn/daemon/agents/observed-models';
import { ASKS_OWNER } from '@/quarn/daemon/agents/step-language.pure';
import { keepSettingsSecret, keepWrittenSecret } from '@/quarn/daemon/apps/env-file';
import { markOf } from '@/quarn/daemon/shipping/repository';
import { readVerifyToolResult } from '@/quarn/daemon/workbench/verify-tool-result';
import { liesInPassing } from './artifact-location';
import type { LiveTurn } from './live-turn';
import { noteSessionFolder } from './session-folders';
import { addUsage } from './spend-ledger';
import { parseSubagentActions } from './subagent-trace';

/** What an attempt has shown so far. */
export interface AttemptRecord {
  /** The session the agent itself confirmed. */
  sessionId?: string;
  /** It said something, if only what went wrong. */
  hadOutput: boolean;
  /** It answered or acted: doing it all again would do it twice. */
  worked: boolean;
  /** It closed its answer. */
  finished: boolean;
  /** Why it failed, or the problem it stood before when it ended. */
  errorText?: string;
  /** Its last words. */
  reply?: string;
  usage: ParsedUsage;
  firstWordAt?: number;
}

interface OpenStep {
  call: ParsedToolCall;
  tag: SubagentCommand | null;
  result?: ParsedToolResult;
  /** Resolves once it is recorded. */
  stepId?: Promise<string | null | undefined>;
  settled?: boolean;
  /** It names a file with an app's settings. */
  isAboutSettings: boolean;
  /** Brimlet records itself what comes of it. */
  isTold?: boolean;
}

/** How many records may be on their way before the agent has to wait. */
const MAX_WAITING = 2_000;

/**
 * Turns what an agent reports into messages, steps and artifacts, in the order of the events. They are handed over at
 * once, so that nothing is lost with the app. A call that comes with its result is written once, finished.
 */
export class EventPump {
  readonly record: AttemptRecord = {
    hadOutput: false,
    worked: false,
    finished: false,
    usage: {},
  };
  /** Calls without a result, by id. */
  private readonly steps = new Map<string, OpenStep>();
  private readonly seen = new Set<string>();
  private tail: Promise<void> = Promise.resolve();
  private waiting = 0;
  /** Calls on their way of which Brimlet tells itself. */
  private deeds = 0;
  /** How many of the steps that Brimlet recorded itself belong to calls that are over. */
  private told = 0;
  private keptSession?: string;

  constructor(
    private readonly turn: LiveTurn,
    private readonly agentId: string,
    private readonly servers: readonly { name: string }[] = [],
  ) {}

  /** Takes one event. A promise means: go on when it resolves. */
  take(event: ParsedEvent): Promise<void> | undefined {
    const { record } = this;
    const { assistantText, toolCall, toolResult, observedModels, usage, errorText } = event;
    record.sessionId = event.sessionId ?? record.sessionId;
    record.hadOutput ||= Boolean(assistantText?.trim() || errorText?.trim());
    if (assistantText?.trim()) this.say(assistantText);
    // Some tools report a call only when it is done: what was recorded last is of that one.
    const isOver = toolCall && toolResult;
    if (!isOver && this.deeds === 0) this.told = this.turn.run.told.length;
    if (toolCall) this.open(toolCall);
    this.turn.worked ||= record.worked;
    if (toolResult) this.close(toolResult);
    if (observedModels?.length) void rememberObservedModels(this.agentId, observedModels);
    if (usage) addUsage(record.usage, usage);
    // It may take its work up again, such as when something has ended that it had started.
    record.finished = event.done ?? (record.finished && !assistantText && !toolCall);
    // A problem in the middle of a run counts until the agent goes on.
    const problem = errorText?.trim();
    // A closing line may only say that it failed, after the reason.
    if (problem) record.errorText = (event.done && record.errorText) || problem;
    else if (assistantText || toolCall) record.errorText = undefined;
    this.keepSession();
    return this.waiting > MAX_WAITING ? this.tail : undefined;
  }

  /** Records are still on their way. */
  isBehind = () => this.waiting > 0;

  /** Closes the steps whose result never came, and resolves when everything is recorded. */
  async settle(status: RunStepStatus): Promise<void> {
    for (const step of this.steps.values()) this.queue(() => this.patch(step, { status }));
    await this.tail;
  }

  /** Writes once the event has been taken whole. */
  private queue(write: () => Promise<unknown>): void {
    this.waiting++;
    const written = Promise.resolve()
      .then(write)
      .catch(() => {})
      .then(() => {
        this.waiting--;
      });
    this.tail = this.tail.then(() => written);
  }

  private async patch(step: OpenStep, patch: RunStepPatch): Promise<void> {
    const stepId = await step.stepId;
    if (stepId) await this.turn.sink.patchStep(stepId, patch);
  }

  private say(content: string): void {
    const { record, agentId } = this;
    record.worked = true;
    record.reply = content;
    record.firstWordAt ??= Date.now();
    this.queue(() => this.turn.sink.createMessage({ role: 'assistant', sender: agentId, content }));
  }

  private open(call: ParsedToolCall): void {
    this.record.worked = true;
    for (const path of this.editedIn(call)) this.turn.edited.add(path);
    // Some tools report a call when it starts and again with its result.
    const id = call.id ?? `unnamed ${this.seen.size}`;
    if (this.seen.has(id)) return;
    this.seen.add(id);
    const isAboutSettings = keepWrittenSecret({
      command: commandOf(call),
      files: this.editedIn(call),
      input: call.input,
    });
    const step: OpenStep = { call, tag: delegationIn(call), isAboutSettings };
    this.steps.set(id, step);
    step.isTold = call.title === ASKS_OWNER || isToldByBrimlet(commandOf(call));
    if (step.isTold) this.deeds++;
    else this.tell(step);
  }

  private tell(step: OpenStep): void {
    this.queue(() => {
      const end = step.result && this.endOf(step, step.result);
      step.settled = end !== undefined;
      step.stepId = this.turn.sink.createStep({ ...this.describe(step), status: 'in_progress', ...end });
      return step.stepId;
    });
  }

  private close(result: ParsedToolResult): void {
    const step = this.steps.get(result.id ?? '');
    if (!step) return;
    this.steps.delete(result.id ?? '');
    step.result = result;
    // Others may stand there by now than it had in its words.
    if (step.isAboutSettings && this.turn.run.cwd) keepSettingsSecret(this.turn.run.cwd);
    if (step.isTold) {
      this.match(step, result);
      return;
    }
    this.queue(async () => {
      if (!step.settled) await this.patch(step, this.endOf(step, result));
    });
    if (!result.isError) this.deliver(step.call);
  }

  /** Leaves a deed to the step that Brimlet has recorded of it. */
  private match(step: OpenStep, result: ParsedToolResult): void {
    this.deeds--;
    const told = this.turn.run.told[this.told];
    if (!told) {
      // Such as one that was refused.
      this.tell(step);
      return;
    }
    this.told++;
    const end = this.endOf(step, result);
    // Of a deployment only the beginning is recorded. Whoever began it has waited for its end.
    const hasBrokenOff = told.type === 'deployment' && told.status === 'completed' && end.status === 'failed';
    if (hasBrokenOff) this.queue(() => this.patch({ ...step, stepId: told.stepId }, end));
  }

  private describe({ call, tag }: OpenStep): Omit<RunStep, 'status'> {
    const { skills, references } = this.turn.opts.roleConfig ?? {};
    const resource = classifyStepResource({
      tool: call.name,
      input: call.input,
      context: { skills, references, servers: this.servers.map(({ name }) => name) },
    });
    return {
      type: call.stepType,
      title: call.title,
      agent: this.agentId,
      input: {
        ...inputOf(call),
        brimlet_tool: call.name,
        ...(tag && { brimlet_subagent: tag }),
        ...(resource && { brimlet_resource: resource }),
      },
    };
  }

  /** How a call ended; one that another agent answered also lists what that agent did. */
  private endOf({ call, tag }: OpenStep, { output, isError }: ParsedToolResult): RunStepPatch {
    const trace = tag && !tag.probe ? parseSubagentActions(tag.agent, output) : null;
    // What a stop cut off is no failure.
    const failed = this.turn.control.stopped ? 'cancelled' : 'failed';
    // A no is an answer like any other.
    const isAnswer = call.title === ASKS_OWNER && printsNo(output);
    // What its own checks found is told as such, not as the long text that it came in.
    const verdict = readVerifyToolResult(output);
    return {
      status: isError && !isAnswer ? failed : 'completed',
      output: {
        output,
        ...(trace && { brimlet_subagent: { ...tag, ...trace } }),
        ...(verdict && { brimlet_verify: verdict }),
      },
    };
  }

  /** A session is worth resuming once something happened in it. */
  private keepSession(): void {
    const { turn, agentId } = this;
    const { sessionId, worked } = this.record;
    if (turn.opts.keepsSession === false) return;
    if (!sessionId || !worked || sessionId === this.keptSession) return;
    this.keptSession = sessionId;
    this.queue(async () => {
      await turn.sink.setSession(agentId, sessionId);
      await turn.opts.onSession?.(agentId, sessionId);
      await noteSessionFolder(sessionId, turn.run.cwd);
    });
  }

  private deliver(call: ParsedToolCall): void {
    // Whoever only looks can write nothing but the plan that its tool keeps for itself.
    if (this.turn.run.autonomy === 'plan') return;
    for (const path of this.editedIn(call)) if (isDeliverableFile(path)) this.handOver(path);
  }

  private editedIn({ stepType, filePath, moreFiles = [] }: ParsedToolCall): string[] {
    const paths = stepType === 'file_edit' ? [filePath, ...moreFiles] : [];
    return paths.flatMap((path) => (path ? resolve(this.turn.run.cwd || '.', path) : []));
  }

  /** A file that the owner can look at is handed over once, however often it is changed. */
  private handOver(localPath: string): void {
    // To delete a file is a change to it, too.
    if (!existsSync(localPath)) return;
    // What was written there served the work, not its owner.
    if (liesInPassing(localPath, this.turn.run.cwd)) return;
    const { delivered } = this.turn;
    const isKnown = delivered.has(localPath);
    // Many programs write a file anew to change it.
    delivered.set(localPath, markOf(localPath));
    if (isKnown) return;
    const title = basename(localPath.replaceAll('\\', '/'));
    const kind = classifyArtifactKind(localPath);
    this.queue(() =>
      this.turn.sink.createArtifact({ kind, location: 'local', title, localPath, refType: 'file_edit' }),
    );
  }
}

const inputOf = ({ input }: ParsedToolCall): Record<string, unknown> =>
  isRecord(input) ? input : input === undefined || input === null ? {} : { input };

function commandOf(call: ParsedToolCall): string | undefined {
  const { command, cmd } = inputOf(call);
  return call.stepType === 'command' ? firstText(command ?? cmd) : undefined;
}

function delegationIn(call: ParsedToolCall): SubagentCommand | null {
  const command = commandOf(call);
  return command ? detectSubagentCommand(unwrapShell(command)) : null;
}
