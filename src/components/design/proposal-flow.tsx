'use client';

import '@xyflow/react/dist/style.css';
import {
  Background,
  BaseEdge,
  Controls,
  type Edge,
  EdgeLabelRenderer,
  type EdgeProps,
  getBezierPath,
  Handle,
  type Node,
  type NodeProps,
  Position,
  ReactFlow,
} from '@xyflow/react';
import { useMemo } from 'react';
import { cn } from '@/src/components/kit';
import { flowLayout, type ProposalFlow } from './proposal.pure';

type Screen = Node<{ label: string; kind?: string }, 'proposalNode'>;
type Way = Edge<{ label?: string }, 'proposalEdge'>;

function ScreenNode({ data: { label, kind } }: NodeProps<Screen>) {
  return (
    <div
      className={cn(
        'flex h-14 w-44 items-center justify-center rounded-lg border bg-raised px-3 text-center text-sm shadow-sm',
        kind === 'start' && 'border-primary font-medium',
      )}
    >
      <Handle type="target" position={Position.Left} className="opacity-0" />
      <span className="line-clamp-2">{label}</span>
      <Handle type="source" position={Position.Right} className="opacity-0" />
    </div>
  );
}

function WayEdge({ data, ...ends }: EdgeProps<Way>) {
  const [path, x, y] = getBezierPath(ends);
  return (
    <>
      <BaseEdge path={path} style={{ stroke: 'var(--bm-text-tertiary)' }} markerEnd="url(#proposal-arrow)" />
      {data?.label ? (
        <EdgeLabelRenderer>
          <span
            className="absolute rounded-sm bg-sunken px-1 text-2xs text-muted-foreground"
            style={{ transform: `translate(-50%, -50%) translate(${x}px, ${y}px)` }}
          >
            {data.label}
          </span>
        </EdgeLabelRenderer>
      ) : null}
    </>
  );
}

const NODE_LOOKS = { proposalNode: ScreenNode };
const EDGE_LOOKS = { proposalEdge: WayEdge };

/** What leads where, from left to right. */
export default function ProposalFlowGraph({ flow }: { flow: ProposalFlow }) {
  const nodes = useMemo<Screen[]>(() => {
    const places = flowLayout(flow);
    return flow.nodes.map(({ id, label, kind }) => ({
      id,
      type: 'proposalNode',
      position: places.get(id)!,
      data: { label, ...(kind && { kind }) },
    }));
  }, [flow]);
  const edges = useMemo<Way[]>(
    () =>
      flow.edges.map(({ source, target, label }, i) => ({
        id: `${source}-${target}-${i}`,
        type: 'proposalEdge',
        source,
        target,
        data: label ? { label } : {},
      })),
    [flow],
  );
  return (
    <div className="h-[380px] overflow-hidden rounded-lg border bg-sunken">
      <svg aria-hidden="true" className="absolute size-0">
        <defs>
          <marker id="proposal-arrow" refX={7} refY={4} markerWidth={8} markerHeight={8} orient="auto">
            <path d="M 0 0 L 8 4 L 0 8 Z" fill="var(--bm-text-tertiary)" />
          </marker>
        </defs>
      </svg>
      <ReactFlow<Screen, Way>
        nodes={nodes}
        edges={edges}
        nodeTypes={NODE_LOOKS}
        edgeTypes={EDGE_LOOKS}
        nodesDraggable={false}
        nodesConnectable={false}
        elementsSelectable={false}
        fitView
        minZoom={0.1}
        fitViewOptions={{ padding: 0.2 }}
        panOnScroll
        zoomOnScroll={false}
        proOptions={{ hideAttribution: true }}
      >
        <Background gap={16} />
        <Controls showInteractive={false} />
      </ReactFlow>
    </div>
  );
}
