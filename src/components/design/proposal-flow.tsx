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
import { detours, flowLayout, type ProposalFlow } from './proposal.pure';

/**
 * What a screen carries besides its position. The second type argument is the key under which
 * NODE_LOOKS finds its component.
 */
type Screen = Node<{ label: string; kind?: string }, 'proposalNode'>;
/**
 * `detour` is the height at which the way passes around other screens, or null if it can go
 * directly.
 */
type Way = Edge<{ label?: string; detour: number | null }, 'proposalEdge'>;

/**
 * The handles can't be seen, but they have to be there: React Flow starts and ends its edges at
 * them, here at the right and left side.
 */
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
  const detour = data?.detour ?? null;
  // Compared with null, because 0 is a height like any other. Both kinds of path also give the
  // point where the label is centred.
  const [path, x, y] = detour === null ? getBezierPath(ends) : pathAround(ends, detour);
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

/** Leaves a screen at its right and enters the other at its left, as all ways do, but passes what lies between. */
function pathAround(
  { sourceX, sourceY, targetX, targetY }: Pick<EdgeProps, 'sourceX' | 'sourceY' | 'targetX' | 'targetY'>,
  height: number,
): [path: string, x: number, y: number] {
  // `bend` is how far the control points stand out from a screen, `reach` how far along the curve
  // has come when it is level. On the way back `reach` is 0, so the curve swings out by its
  // control points only and levels off straight above or below the screen.
  const [bend, reach] = targetX > sourceX ? [44, 88] : [70, 0];
  // From (100, 50) to (500, 50) at height 200, this curves to (188, 200), a line leads on to (412,
  // 200), and `back` curves from there into (500, 50).
  const out = `C ${sourceX + bend} ${sourceY}, ${sourceX + bend} ${height}, ${sourceX + reach} ${height}`;
  const back = `C ${targetX - bend} ${height}, ${targetX - bend} ${targetY}, ${targetX} ${targetY}`;
  const path = `M ${sourceX} ${sourceY} ${out} L ${targetX - reach} ${height} ${back}`;
  // The label sits in the middle of the level stretch, at (300, 200) in that example.
  return [path, (sourceX + targetX) / 2, height];
}

/** In pixels: only screens are brought into view, and ways back bend out beside them. */
const FIT = { padding: 64, maxZoom: 1 };
/**
 * These stand outside the component because React Flow wants the same object in every render. A
 * new one each time would make it set up its nodes and edges again.
 */
const NODE_LOOKS = { proposalNode: ScreenNode };
const EDGE_LOOKS = { proposalEdge: WayEdge };

/** What leads where, from left to right. */
export default function ProposalFlowGraph({ flow }: { flow: ProposalFlow }) {
  // Nodes and detours are both worked out from these places, so they have to come from the same
  // flow.
  const places = useMemo(() => flowLayout(flow), [flow]);
  // Relies on the layout having a place for each node of the flow.
  const nodes = useMemo<Screen[]>(
    () =>
      flow.nodes.map(({ id, label, kind }) => ({
        id,
        type: 'proposalNode',
        position: places.get(id)!,
        data: { label, ...(kind && { kind }) },
      })),
    [flow, places],
  );
  // Heights are matched to edges by index, so the edges must keep their order here. The index in
  // the id also keeps two ways between the same screens apart.
  const edges = useMemo<Way[]>(() => {
    const heights = detours(flow, places);
    return flow.edges.map(({ source, target, label }, i) => ({
      id: `${source}-${target}-${i}`,
      type: 'proposalEdge',
      source,
      target,
      data: { detour: heights[i]!, ...(label && { label }) },
    }));
  }, [flow, places]);
  // The svg without a size only holds the arrowhead that each way refers to by id. Its tip is at 8
  // and its anchor at 7, so it reaches one unit past the end of the path.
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
        fitViewOptions={FIT}
        panOnScroll
        zoomOnScroll={false}
        proOptions={{ hideAttribution: true }}
      >
        <Background gap={16} />
        <Controls showInteractive={false} fitViewOptions={FIT} />
      </ReactFlow>
    </div>
  );
}
