/*
 * Runs a workflow and records what happened. startWorkflow stores an execution, lets a WorkflowRun
 * work, and hands back promises for the final row and for an early answer. The run sorts the nodes
 * so that each comes after those that lead to it, then takes them one at a time. A node's output
 * is kept under its name and on the links it led along, and a node that others lead to runs only
 * if one of those links was taken. An error in a node ends the run.
 */
import { isRecord } from '@/common/daemon/json.pure';
import type { Cloud } from './cloud';
import type {
  ExecutionRow,
  NodeRunRow,
  WorkflowLinkRow,
  WorkflowNodeRow,
  WorkflowRow,
  WorkflowTriggerRow,
} from './rows';
import { environmentOf } from './variables';
import { type NodeResult, runNode } from './workflow-nodes';
import type { WorkflowData } from './workflow-values';

/** Runs a workflow: from its starting nodes along the connections, one record for each node that ran. */

/** The names of the nodes in a circle, among nodes of which each has one before it. */
function circleIn(nodes: WorkflowNodeRow[], links: WorkflowLinkRow[]): string[] {
  // Walks backwards from the first node, putting each predecessor in front, until one comes up
  // again. With A → B → A and B → C, a walk from C gives [A, B, C] and then meets B, so the slice
  // keeps [A, B] and drops C, which only hangs on the circle.
  const path: WorkflowNodeRow[] = [];
  let node = nodes[0]!;
  while (!path.includes(node)) {
    path.unshift(node);
    const { id } = node;
    node = nodes.find((before) =>
      links.some((link) => link.source_node_id === before.id && link.target_node_id === id),
    )!;
  }
  return path.slice(0, path.indexOf(node) + 1).map(({ name }) => `“${name}”`);
}

/** Nodes in an order in which each comes after all that lead to it; a circle has no such order. */
function inOrder(nodes: WorkflowNodeRow[], links: WorkflowLinkRow[]): WorkflowNodeRow[] {
  const done = new Set<string>();
  const order: WorkflowNodeRow[] = [];
  // Links from outside the list, such as those of a trigger, hold no node back.
  const own = new Set(nodes.map(({ id }) => id));
  while (order.length < nodes.length) {
    const next = nodes.filter(
      ({ id }) =>
        !done.has(id) &&
        links.every(
          (link) =>
            link.target_node_id !== id || !own.has(link.source_node_id) || done.has(link.source_node_id),
        ),
    );
    // Nodes are left and each waits for another of them, so circleIn finds a predecessor at each
    // step.
    if (next.length === 0) {
      const names = circleIn(
        nodes.filter(({ id }) => !done.has(id)),
        links,
      );
      throw new Error(
        `The connections run in a circle, so this would never end: ${names.join(' → ')} → ${names[0]}.`,
      );
    }
    for (const { id } of next) done.add(id);
    order.push(...next);
  }
  return order;
}

const PARTS = ['body', 'query', 'headers'];

/** What a caller sends is the body, unless it says of all of it what is body and what is query. An e-mail has a body, too. */
function inputOf(sent: unknown): unknown {
  // An empty object has no fields, so it becomes a body of {} too; { body, id } is wrapped whole
  // because id is no part.
  const fields = isRecord(sent) ? Object.keys(sent) : [];
  const inParts = fields.length > 0 && fields.every((field) => PARTS.includes(field));
  return inParts ? sent : { body: sent, query: {} };
}

function environment({ store }: Cloud, project: string): Record<string, string> {
  const primary = store.first('app', { under: project, where: { is_primary: true } });
  return primary ? environmentOf(store, primary.id, 'production') : {};
}

class WorkflowRun {
  private readonly data: WorkflowData;
  /** The ways that were taken: links whose source ran and led that way. */
  private readonly taken = new Map<string, unknown>();
  private count = 0;
  response: NodeResult['response'];

  constructor(
    private readonly cloud: Cloud,
    private readonly workflow: WorkflowRow,
    private readonly execution: ExecutionRow,
    private readonly trigger: WorkflowTriggerRow | null,
    private readonly onResponse: (response: NonNullable<NodeResult['response']>) => void,
  ) {
    this.data = {
      input: inputOf(execution.input),
      env: environment(cloud, workflow.project_id),
      outputs: {},
    };
  }

  private async one(node: WorkflowNodeRow, incoming: unknown): Promise<NodeResult> {
    const { store } = this.cloud;
    this.count += 1;
    const started_at = store.now();
    const started = performance.now();
    const run: NodeRunRow = store.insert('node_run', this.execution.id, {
      execution_id: this.execution.id,
      execution_order: this.count,
      node_id: node.id,
      node_name: node.name,
      node_type: node.node_type,
      status: 'running',
      input: incoming ?? null,
      output: null,
      error: null,
      started_at,
      duration_ms: null,
    });
    const end = (changes: Partial<NodeRunRow>) =>
      store.change('node_run', run.id, { ...changes, duration_ms: Math.round(performance.now() - started) });
    try {
      const { cloud, workflow, data } = this;
      const result = await runNode({ cloud, workflow, node, incoming, data });
      end({ status: 'success', output: result.output ?? null });
      return result;
    } catch (error) {
      // The record keeps the bare message, while the error passed on names the node: “no host” in
      // a node called Mail becomes “Mail: no host” in the execution.
      const { message } = error as Error;
      end({ status: 'error', error: message });
      throw new Error(`${node.name}: ${message}`);
    }
  }

  async work(): Promise<unknown> {
    const { store } = this.cloud;
    const under = this.workflow.id;
    const nodes = store.list('workflow_node', { under });
    const links = store.list('workflow_link', { under });
    const own = new Set(nodes.map(({ id }) => id));
    // A trigger that leads somewhere starts only that.
    const trigger = links.find((link) => link.source_node_id === this.trigger?.id)?.source_node_id;
    // Stays empty for a manual run, or when the trigger has no link of its own; then the starting
    // nodes of all triggers run.
    const others = links.filter(
      (link) => trigger && !own.has(link.source_node_id) && link.source_node_id !== trigger,
    );
    let output: unknown = null;
    for (const node of inOrder(nodes, links)) {
      const leading = links.filter((link) => link.target_node_id === node.id);
      const incoming = leading.filter((link) => own.has(link.source_node_id));
      // The length check matters because every is true of an empty list: a node with no link into
      // it starts in each run. A node that both this trigger and another lead to is not skipped
      // here.
      if (leading.length > 0 && leading.every((link) => others.includes(link))) continue;
      // Asks whether the link is there, not for its value, since a node may put out null. Where
      // several ways were taken, the first in the order of the links gives the input.
      const reached = incoming.find((link) => this.taken.has(link.id));
      // A node skipped here takes no link either, so the branch behind it is skipped too, unless
      // another way leads in.
      if (incoming.length > 0 && !reached) continue;
      const result = await this.one(node, reached ? this.taken.get(reached.id) : this.data.input);
      output = result.output ?? null;
      this.data.outputs[node.name] = output;
      if (result.response) this.onResponse(result.response);
      // Without a way all links leaving the node are taken; with the way 'yes' only those whose
      // source_output is 'yes'.
      for (const link of links)
        if (
          link.source_node_id === node.id &&
          (result.way === undefined || link.source_output === result.way)
        )
          this.taken.set(link.id, output);
    }
    return output;
  }
}

export interface StartedRun {
  execution: ExecutionRow;
  /** The execution when it is over. */
  finished: Promise<ExecutionRow>;
  /** What a respond node answers, or null when the run ends without one. */
  responded: Promise<NodeResult['response'] | null>;
}

export function startWorkflow(
  cloud: Cloud,
  workflow: WorkflowRow,
  input: unknown,
  trigger: WorkflowTriggerRow | null = null,
): StartedRun {
  const { store } = cloud;
  const started = performance.now();
  const execution = store.insert('execution', workflow.id, {
    workflow_id: workflow.id,
    workflow_name: workflow.name,
    status: 'running',
    mode: trigger ? 'trigger' : 'manual',
    trigger_type: trigger?.type ?? null,
    input: input ?? null,
    output: null,
    error: null,
    started_at: store.now(),
    ended_at: null,
    duration_ms: null,
  });
  let answer: (response: NodeResult['response'] | null) => void = () => {};
  const responded = new Promise<NodeResult['response'] | null>((done) => {
    answer = done;
  });
  const end = (changes: Partial<ExecutionRow>): ExecutionRow => {
    const duration_ms = Math.round(performance.now() - started);
    return store.change('execution', execution.id, { ...changes, ended_at: store.now(), duration_ms });
  };
  // A failed run still resolves finished, with a row whose status is error, so callers must look
  // at the status. A promise settles once: the null at the end counts only if no node answered
  // before.
  const finished = new WorkflowRun(cloud, workflow, execution, trigger, answer)
    .work()
    .then(
      (output) => end({ status: 'success', output }),
      (error: Error) => end({ status: 'error', error: error.message }),
    )
    .finally(() => answer(null));
  store.inBackground(finished);
  return { execution, finished, responded };
}
