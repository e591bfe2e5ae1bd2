/*
 * Warns above a workflow when it holds a node of the category “ai” and no model is offered. The
 * offer is read first, and the node types are asked for only if it comes back without models.
 */
import Link from 'next/link';
import { to } from '@/common/daemon/routes';
import { listOf } from '@/common/records/schema';
import { NodeType } from '@/common/records/workflow';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { CanvasNode } from './canvas-records';

/** Where the cloud offers no model, a node that asks one fails each time, and only the history would tell. */
export function MissingModel({ nodes }: { nodes: readonly CanvasNode[] }) {
  const { data: offer } = useQuarnFetch(to('/local-agents/:agent/models', { agent: 'brimlet_code' }));
  // A diagnostic means the lack has some other explanation, so no warning is given then, nor while
  // the offer is still loading.
  const isMissing = offer && !offer.models && !offer.diagnostic;
  const { data: types } = useQuarnFetch(isMissing && '/workflows/node-types/all', {
    reads: listOf(NodeType),
  });
  const asking = types?.filter(({ category }) => category === 'ai').map(({ name }) => name);
  // The first such node is named, even if several are affected.
  const node = nodes.find(({ data }) => asking?.includes(data.nodeType));
  if (!node) return null;
  return (
    <p role="status" className="border-b bg-warning/10 px-4 py-2 text-sm">
      “{node.data.label}” can’t work yet: it needs a cloud model, and none is set up here. Agents on this
      computer do such work every few hours or days under{' '}
      <Link href="/workspace/goals?view=jobs" className="bm-focus rounded-sm text-link hover:underline">
        Goals and schedules
      </Link>
      .
    </p>
  );
}
