import { Cron } from 'croner';
import type { WorkflowTriggerFired, WorkflowTriggerStatus } from '@/common/channels/workspace';
import { listOf, readAs } from '@/common/records/schema';
import { isWorkflowActive, scheduleOf, Workflow } from '@/common/records/workflow';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { messageOf } from '@/common/text/error-message.pure';
import type { ScheduledStart } from './scheduled-start';

const TAG = '[WorkflowTriggerScheduler]';
const RETRY_MS = 60_000;
const READ_TIMEOUT_MS = 30_000;
/** Changes come in groups. */
const GATHER_MS = 500;

export interface TriggerPorts {
  /** The sign-in of this computer; nothing while nobody is signed in. */
  bridgeToken(): Promise<string | undefined>;
  /** Who is signed in. */
  account(): string | undefined;
  /** Resolves when this computer may start what is due on each that has the project open. */
  turn(): Promise<void>;
  /** Resolves when the workflow has been started, or never will be: then with false. */
  start(due: ScheduledStart): Promise<boolean>;
  /** Tells every window. */
  tellPages(fired: WorkflowTriggerFired): void;
}

type Registered = Omit<WorkflowTriggerStatus, 'enabled'> & { task: Cron; account: string | undefined };

/**
 * The clock of scheduled workflows: it knows the schedules of one project, and says when one is due. They live as long as
 * the process; what was due while it didn't run isn't made up for.
 */
export class WorkflowTriggerScheduler {
  private readonly triggers = new Map<string, Registered>();
  /** Triggers whose workflow waits for a service that is busy or away. */
  private readonly starting = new Set<string>();
  private initialized = false;
  private projectId: string | undefined;
  private lastSync = 0;
  private retry: NodeJS.Timeout | undefined;

  constructor(private readonly ports: TriggerPorts) {}

  get activeCount(): number {
    return this.triggers.size;
  }

  async initialize(): Promise<void> {
    if (this.initialized) return;
    this.initialized = true;
    try {
      if (!(await this.ports.bridgeToken())) {
        console.log(`${TAG} No auth token — skipping initialization`);
        return;
      }
      await this.syncAllTriggers();
      console.log(`${TAG} Active triggers: ${this.activeCount}`);
    } catch (error) {
      console.error(`${TAG} Initialization failed:`, messageOf(error));
    }
  }

  /**
   * Puts the schedules of a project in the place of all that are registered; without one, those of the last project.
   * While the service can't be reached, the schedules of the same project go on, and it is asked again.
   */
  async syncAllTriggers(projectId?: string): Promise<string | undefined> {
    const token = await this.ports.bridgeToken();
    if (!token) return 'Nobody is signed in.';
    const sync = ++this.lastSync;
    clearTimeout(this.retry);
    if (projectId && projectId !== this.projectId) this.clear();
    this.projectId = projectId || this.projectId;
    if (!this.projectId) {
      console.log(`${TAG} No project ID — skipping sync`);
      this.clear();
      return undefined;
    }

    const before = new Map(this.triggers);
    let workflows: Workflow[];
    try {
      workflows = await readWorkflows(this.projectId, token);
    } catch (error) {
      if (sync !== this.lastSync) return undefined;
      console.error(`${TAG} Failed to sync triggers:`, messageOf(error));
      this.syncAfter(RETRY_MS);
      return messageOf(error);
    }
    if (sync !== this.lastSync) return undefined;
    console.log(`${TAG} Workflows found: ${workflows.length}`);
    const due = workflows.filter(isWorkflowActive).flatMap(schedulesIn);
    // One that stays as it is goes on: a timer that is set anew in the moment in which it is due would miss it.
    const stays = new Set(due.filter((schedule) => this.isRegistered(schedule)).map(([id]) => id));
    // What a page registered while the answer was under way is newer than the answer.
    for (const [id, known] of before)
      if (this.triggers.get(id) === known && !stays.has(id)) this.unregisterTrigger(id);
    for (const schedule of due) if (!stays.has(schedule[0])) this.registerTrigger(...schedule);
    return undefined;
  }

  /** Somebody has changed workflows: in a window of this computer, or as an agent. */
  syncSoon(): void {
    if (this.projectId) this.syncAfter(GATHER_MS);
  }

  /** Answers why it can't, if so. */
  registerTrigger(
    triggerId: string,
    workflowId: string,
    workflowName: string,
    workflowType: string,
    cronExpression: string,
    timezone?: string,
  ): string | undefined {
    this.unregisterTrigger(triggerId);
    let task: Cron | undefined;
    try {
      task = new Cron(cronExpression, { timezone, paused: true }, () => this.executeTrigger(triggerId));
      // An unknown time zone shows only when a time is worked out.
      task.nextRun();
    } catch (error) {
      task?.stop();
      console.error(`${TAG} Invalid cron: ${cronExpression} for trigger ${triggerId} (${messageOf(error)})`);
      return `“${cronExpression}” is no schedule that this computer understands.`;
    }
    task.resume();
    this.triggers.set(triggerId, {
      task,
      account: this.ports.account(),
      triggerId,
      workflowId,
      workflowName,
      workflowType,
      cronExpression,
      timezone,
      lastRunAt: null,
      lastRunStatus: null,
      lastRunError: null,
    });
    console.log(`${TAG} Registered: "${workflowName}" (${cronExpression}) [${workflowType}]`);
    return undefined;
  }

  unregisterTrigger(triggerId: string): void {
    this.triggers.get(triggerId)?.task.stop();
    this.triggers.delete(triggerId);
  }

  executeTrigger(triggerId: string): void {
    const trigger = this.triggers.get(triggerId);
    // What is due again meanwhile is done with the same run: after an hour's outage nobody wants sixty.
    if (!trigger || this.starting.has(triggerId)) return;
    // Nothing starts in the name of whoever signed in after its owner.
    if (trigger.account !== this.ports.account()) return;
    const { workflowId, workflowName, workflowType, task, account } = trigger;
    // A computer that has slept is late: it does what the others did last.
    const [due = new Date()] = task.previousRuns(1, new Date(Date.now() + 1));
    const timestamp = new Date().toISOString();
    console.log(`${TAG} Fired: "${workflowName}" ${workflowId}`);
    trigger.lastRunAt = timestamp;
    trigger.lastRunStatus = 'success';
    this.ports.tellPages({ triggerId, workflowId, workflowName, workflowType, timestamp });
    void this.startInTurn({ workflowId, workflowName, triggerId, due: due.toISOString() }, account);
  }

  private async startInTurn(start: ScheduledStart, account: string | undefined): Promise<void> {
    const { triggerId } = start;
    await this.ports.turn();
    if (this.starting.has(triggerId) || account !== this.ports.account()) return;
    this.starting.add(triggerId);
    const isTaken = await this.ports.start(start).finally(() => this.starting.delete(triggerId));
    // It was deleted elsewhere, maybe with its project. No page may be open that would notice.
    if (!isTaken) this.syncSoon();
  }

  getStatus(): WorkflowTriggerStatus[] {
    return [...this.triggers.values()].map(({ task: _, account: _account, ...trigger }) => ({
      ...trigger,
      enabled: true,
    }));
  }

  destroy(): void {
    this.lastSync++;
    clearTimeout(this.retry);
    this.clear();
    this.initialized = false;
    console.log(`${TAG} Destroyed`);
  }

  private syncAfter(ms: number): void {
    clearTimeout(this.retry);
    this.retry = setTimeout(() => void this.syncAllTriggers(), ms);
    this.retry.unref();
  }

  private isRegistered([id, ...schedule]: Schedule): boolean {
    const known = this.triggers.get(id);
    if (known?.account !== this.ports.account()) return false;
    const { workflowId, workflowName, workflowType, cronExpression, timezone } = known ?? {};
    const now = [workflowId, workflowName, workflowType, cronExpression, timezone];
    return schedule.every((part, at) => part === now[at]);
  }

  private clear(): void {
    for (const id of [...this.triggers.keys()]) this.unregisterTrigger(id);
  }
}

/** What `registerTrigger` takes. */
type Schedule = Parameters<WorkflowTriggerScheduler['registerTrigger']>;

function schedulesIn({ id, name, workflow_type: type, triggers }: Workflow): Schedule[] {
  return triggers.flatMap((trigger): Schedule[] => {
    const { cron, timezone = ownTimeZone() } = scheduleOf(trigger);
    const isOn = trigger.type === 'schedule' && trigger.enabled;
    return isOn && cron ? [[trigger.id, id, name, type ?? '', cron, timezone]] : [];
  });
}

async function readWorkflows(projectId: string, token: string): Promise<Workflow[]> {
  const path = `/workflow/project/${encodeURIComponent(projectId)}?includeDetails=true`;
  const answer = await fetch(workflowServiceUrl() + path, {
    headers: { Authorization: `Bearer ${token}`, 'X-Auth-Provider': 'supabase' },
    signal: AbortSignal.timeout(READ_TIMEOUT_MS),
  });
  // The project was deleted, and its schedules with it.
  if (answer.status === 404) return [];
  if (!answer.ok) throw new Error(`The workflow service answered ${answer.status}.`);
  const workflows = readAs(listOf(Workflow), await answer.json());
  if (!workflows) throw new Error('The workflow service answered no list of workflows.');
  return workflows;
}

const ownTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;
