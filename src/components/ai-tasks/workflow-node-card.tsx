'use client';

import { isRecord } from '@/common/daemon/json.pure';
import { unlessMissing } from '@/src/actions/cloud-error';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import {
  getNodeType,
  getWorkflow,
  getWorkflowExecution,
  getWorkflowNodeRuns,
  getWorkflowNodes,
} from '@/src/actions/workflow-service';
import { getNodeColors, getNodeIcon, getNodeTypeDisplayName } from '@/src/components/connections/node-types';
import { cn, IconRenderer } from '@/src/components/kit';
import { TriggerPayload } from './trigger-payload';

/** The kind of node that hands work to an agent. */
const AGENT_NODE = 'ai_agent';

/**
 * Reads in two rounds, because the second needs the workflow id and node type that the first
 * brings. Without an execution there is nothing to show and the result is null; without a single
 * agent run the card still gets its name and body, with `node` null.
 */
async function readRun(executionId: string) {
  // Both start together. A failure that `unlessMissing` throws again rejects the whole read,
  // whereas in the second round each failure just becomes null.
  const [execution, runs] = await Promise.all([
    getWorkflowExecution(executionId).catch(unlessMissing),
    getWorkflowNodeRuns(executionId).catch(unlessMissing),
  ]);
  if (!execution) return null;
  const agents = (runs ?? []).filter(({ node_type }) => node_type === AGENT_NODE);
  // With several of them nothing tells which one this task is from.
  const run = agents.length === 1 ? agents[0]! : null;
  // The run's own record names them, too: the workflow may be deleted, and the card shows without what can't be read.
  const [workflow, nodes, type] = await Promise.all([
    getWorkflow(execution.workflow_id).catch(() => null),
    run ? getWorkflowNodes(execution.workflow_id).catch(() => null) : null,
    run ? getNodeType(run.node_type).catch(() => null) : null,
  ]);
  const node = nodes?.find(({ id }) => id === run?.node_id);
  // The run's own input comes before that of the execution. The key decides, not its value: `{
  // body: null }` is taken and shown, while an input without `body` is passed over.
  const input = [run?.input, execution.input].find((each) => isRecord(each) && 'body' in each);
  // `at` counts from one: index 2 becomes 3. When the node isn't in the list, or the list couldn't
  // be read, -1 becomes 0, which the card takes as no known place.
  return {
    name: workflow?.name ?? execution.workflow_name,
    description: workflow?.description ?? null,
    body: isRecord(input) ? input.body : undefined,
    node: run && {
      name: run.node_name,
      kind: run.node_type,
      type: type?.display_name ?? getNodeTypeDisplayName(run.node_type),
      notes: node?.notes?.trim() ?? '',
      at: (nodes?.findIndex(({ id }) => id === run.node_id) ?? -1) + 1,
      total: nodes?.length ?? 0,
    },
  };
}

/** The workflow that gave a task to its agent, and what it was started with. */
export function WorkflowOriginCard({ executionId }: { executionId: string }) {
  const { data } = useCloudRead(`workflow-service/executions/${executionId}`, () => readRun(executionId), {
    about: { kind: 'executions', of: { executionId } },
  });
  // Covers both a read that has brought nothing yet and the null of `readRun`.
  if (!data) return null;
  const { name, description, node, body } = data;
  const colors = getNodeColors(node?.kind ?? AGENT_NODE);
  // The type is left out when it would repeat the name, the place when `at` is 0; the nulls are
  // filtered out before joining. A node "Triage" of type "Agent", second of five, reads "Triage ·
  // Agent · Node 2 of 5".
  const place = node && [
    node.name === node.type ? null : node.type,
    node.at > 0 ? `Node ${node.at} of ${node.total}` : null,
  ];
  return (
    <section aria-label="Started by a workflow" className="space-y-2 rounded-lg border p-3">
      <div className="flex items-start gap-2.5">
        <span className={cn('grid size-8 shrink-0 place-items-center rounded-md', colors.bg, colors.icon)}>
          <IconRenderer icon={getNodeIcon(node?.kind ?? AGENT_NODE)} size={16} />
        </span>
        <div className="min-w-0 flex-1">
          <p className="truncate font-medium">{name}</p>
          {description ? <p className="text-muted-foreground text-xs">{description}</p> : null}
          {node ? (
            <p className="text-faint text-xs">{[node.name, ...(place ?? [])].filter(Boolean).join(' · ')}</p>
          ) : null}
          {node?.notes ? <p className="mt-1 text-muted-foreground text-xs italic">{node.notes}</p> : null}
        </div>
      </div>
      {body === undefined ? null : <TriggerPayload body={body} />}
    </section>
  );
}
