import { Cron } from 'croner';
import type { WorkflowTriggerFired, WorkflowTriggerStatus } from '@/common/channels/workspace';
import { isRecord, parseRecord, recordOf, textOf } from '@/common/daemon/json.pure';
import { workflowServiceUrl } from '@/common/service-urls.pure';
import { messageOf } from '@/common/text/error-message.pure';

const TAG = '[WorkflowTriggerScheduler]';
const RETRY_MS = 60_000;
const READ_TIMEOUT_MS = 30_000;
/** How long pages have to claim a workflow that is due. */
const CLAIM_MS = 3_000;

export interface TriggerPorts {
  /** The sign-in of this computer; nothing while nobody is signed in. */
  bridgeToken(): Promise<string | undefined>;
  /** Tells every window. The first with the app's frame claims the workflow, and starts it. */
  tellPages(fired: WorkflowTriggerFired): void;
}

type Registered = Omit<WorkflowTriggerStatus, 'enabled'> & { task: Cron };

/** A workflow whose owner switched it off, or put it away, isn't started by its schedule either. */
const RESTING = ['INACTIVE', 'ARCHIVED'];

/**
 * The clock of scheduled workflows: it knows the schedules of one project, and says when one is due. They live as long as
 * the process; what was due while it didn't run isn't made up for.
 */
export class WorkflowTriggerScheduler {
  private readonly triggers = new Map<string, Registered>();
  private readonly unclaimed = new Map<string, NodeJS.Timeout>();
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
    let workflows: unknown[];
    try {
      workflows = await readWorkflows(this.projectId, token);
    } catch (error) {
      if (sync !== this.lastSync) return undefined;
      console.error(`${TAG} Failed to sync triggers:`, messageOf(error));
      this.retry = setTimeout(() => void this.syncAllTriggers(), RETRY_MS);
      this.retry.unref();
      return messageOf(error);
    }
    if (sync !== this.lastSync) return undefined;
    console.log(`${TAG} Workflows found: ${workflows.length}`);
    // What a page registered while the answer was under way is newer than the answer.
    for (const [id, known] of before) if (this.triggers.get(id) === known) this.unregisterTrigger(id);
    for (const workflow of workflows.map(recordOf)) {
      if (!Array.isArray(workflow.triggers) || RESTING.includes(String(workflow.status).toUpperCase()))
        continue;
      for (const trigger of workflow.triggers.map(recordOf)) {
        if (trigger.type !== 'schedule' || trigger.enabled !== true) continue;
        const { cron, timezone } = scheduleOf(trigger.configuration);
        if (!cron) continue;
        const { id, name, workflow_type: type } = workflow;
        this.registerTrigger(
          String(trigger.id),
          String(id),
          String(name ?? ''),
          String(type ?? ''),
          cron,
          timezone,
        );
      }
    }
    return undefined;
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
    if (!trigger) return;
    const { workflowId, workflowName, workflowType } = trigger;
    const timestamp = new Date().toISOString();
    console.log(`${TAG} Fired: "${workflowName}" ${workflowId}`);
    trigger.lastRunAt = timestamp;
    trigger.lastRunStatus = 'success';
    // The window may be closed, or show no more than why nothing could be loaded.
    const onItsOwn = setTimeout(() => {
      if (this.claimFiring(triggerId, timestamp)) void this.start(workflowId, triggerId);
    }, CLAIM_MS);
    this.unclaimed.set(`${triggerId} ${timestamp}`, onItsOwn);
    this.ports.tellPages({ triggerId, workflowId, workflowName, workflowType, timestamp });
  }

  /** Whether the workflow of a firing is still to be started; then it is for the caller to do it. */
  claimFiring(triggerId: string, timestamp: string): boolean {
    const firing = `${triggerId} ${timestamp}`;
    clearTimeout(this.unclaimed.get(firing));
    return this.unclaimed.delete(firing);
  }

  getStatus(): WorkflowTriggerStatus[] {
    return [...this.triggers.values()].map(({ task: _, ...trigger }) => ({ ...trigger, enabled: true }));
  }

  destroy(): void {
    this.lastSync++;
    clearTimeout(this.retry);
    for (const timer of this.unclaimed.values()) clearTimeout(timer);
    this.unclaimed.clear();
    this.clear();
    this.initialized = false;
    console.log(`${TAG} Destroyed`);
  }

  private clear(): void {
    for (const id of [...this.triggers.keys()]) this.unregisterTrigger(id);
  }

  private async start(workflowId: string, triggerId: string): Promise<void> {
    try {
      const token = await this.ports.bridgeToken();
      if (!token) throw new Error('Nobody is signed in.');
      const query = new URLSearchParams({ wait: 'false', trigger: triggerId });
      await ask(`/workflow/${encodeURIComponent(workflowId)}/execute?${query}`, token, { method: 'POST' });
    } catch (error) {
      console.error(`${TAG} Failed to start ${workflowId}:`, messageOf(error));
    }
  }
}

async function ask(path: string, token: string, options: RequestInit = {}): Promise<unknown> {
  const answer = await fetch(workflowServiceUrl() + path, {
    ...options,
    headers: { Authorization: `Bearer ${token}`, 'X-Auth-Provider': 'supabase' },
    signal: AbortSignal.timeout(READ_TIMEOUT_MS),
  });
  if (!answer.ok) throw new Error(`The workflow service answered ${answer.status}.`);
  return answer.json();
}

async function readWorkflows(projectId: string, token: string): Promise<unknown[]> {
  const answer = await ask(`/workflow/project/${encodeURIComponent(projectId)}?includeDetails=true`, token);
  if (!Array.isArray(answer)) throw new Error('The workflow service answered no list of workflows.');
  return answer;
}

function scheduleOf(configuration: unknown): { cron?: string; timezone: string } {
  const stored =
    typeof configuration === 'string' ? parseRecord(configuration) : isRecord(configuration) && configuration;
  const top = recordOf(stored);
  const schedule = recordOf(top.schedule);
  const timezone = textOf(schedule.timezone) ?? textOf(top.timezone);
  return {
    cron: textOf(schedule.cron) ?? textOf(top.cron),
    timezone: timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone,
  };
}
