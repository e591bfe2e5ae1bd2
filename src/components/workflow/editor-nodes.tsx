'use client';

import {
  BaseEdge,
  EdgeLabelRenderer,
  type EdgeProps,
  getBezierPath,
  getSmoothStepPath,
  Handle,
  type NodeProps,
  Position,
  useReactFlow,
  useUpdateNodeInternals,
} from '@xyflow/react';
import { X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import { getNodeColors, getNodeIcon, getNodeTypeDisplayName } from '@/src/components/connections/node-types';
import { cn, IconRenderer } from '@/src/components/kit';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import { triggerLogo } from './trigger-logo';
import { scheduleSummary } from './trigger-schedule.pure';
import { CARD_SIZE, outputsOf } from './workflow-graph.pure';

/** A card with a tile in it, and words below that may be wider than the card. */
function NodeCard({
  look,
  tile,
  title,
  note,
  noteLook,
  faded = false,
  children,
}: {
  /**
   * Classes for the frame around the tile, mostly its border; this is where the callers show that
   * a card is selected.
   */
  look: string;
  tile: ReactNode;
  title: string;
  /**
   * Left out when it equals the title apart from upper and lower case: "Code" above "code" would
   * say the same thing twice.
   */
  note: string;
  noteLook: string;
  faded?: boolean;
  /**
   * The connection dots. They are placed against the outer box, not inside the tile.
   */
  children: ReactNode;
}) {
  // The words are positioned absolutely, so they add nothing to the size of the outer box. It
  // stays as large as the framed tile, and dots placed at half its height sit at the middle of the
  // tile however long the title is.
  return (
    <div className={cn('relative', faded && 'bm-recedes')}>
      <div className={cn('rounded-xl border bg-raised p-1.5 shadow-sm', look)}>{tile}</div>
      <div className="-translate-x-1/2 absolute top-full left-1/2 mt-2 w-50 text-center">
        <p className="line-clamp-2 font-medium text-sm">{title}</p>
        {note.toLowerCase() === title.toLowerCase() ? null : (
          <p className={cn('truncate text-xs', noteLook)}>{note}</p>
        )}
      </div>
      {children}
    </div>
  );
}

/**
 * The exclamation marks make these rules important, so that they outweigh the styles React Flow
 * brings for its handles, a minimum size among them.
 */
const DOT = '!size-2.5 !min-h-0 !min-w-0 !rounded-full !border-2';

/** What starts the workflow. */
export function TriggerNode({ data, selected }: NodeProps<CanvasNode>) {
  const { label, nodeType, enabled, triggerData } = data;
  // A schedule that can be put into words becomes the title, and the label moves down to the note.
  // Without one the label is the title and the note is the node type, with its underscores turned
  // into spaces.
  const summary = triggerData && scheduleSummary(triggerData);
  // Wins over the icon of the node type when there is one.
  const logo = triggerLogo(triggerData);
  return (
    <NodeCard
      look={selected ? 'border-warning ring-3 ring-(--bm-warning-dot)/30' : 'border-(--bm-warning-dot)/40'}
      tile={
        <div className="grid size-20 place-items-center rounded-lg bg-(--bm-warning-dot)/12 text-warning">
          {logo ? (
            // biome-ignore lint/performance/noImgElement: a small file of this page server
            <img src={logo} alt={label} className="size-12 object-contain" />
          ) : (
            <IconRenderer icon={getNodeIcon(nodeType)} size={40} strokeWidth={1.5} alt="" />
          )}
        </div>
      }
      title={summary || label}
      note={summary ? label : nodeType.replaceAll('_', ' ')}
      noteLook="text-warning"
      faded={enabled === false}
    >
      <Handle
        type="source"
        id="main"
        position={Position.Right}
        className={cn(DOT, '!border-warning !bg-(--bm-warning-dot)')}
      />
    </NodeCard>
  );
}

/** A step of the workflow. What decides the way has a dot for each. */
export function WorkflowNodeCard({ id, data, selected }: NodeProps<CanvasNode>) {
  const { label, nodeType, parameters } = data;
  const { bg, border, icon } = getNodeColors(nodeType);
  // One source dot is drawn for each name. The name is the dot's id, to which a connection refers,
  // and also its React key, so names must not repeat within a node.
  const outputs = outputsOf(nodeType, parameters);
  // The names as one text, because an effect compares arrays by identity and texts by content. The
  // outputs a and b give "a\nb" on each render, so the effect below runs again only when a name or
  // the order changes.
  const drawn = outputs.join('\n');
  // React Flow remembers where the dots of a node are. After outputs are added, removed or renamed
  // it has to measure again, or connections would be drawn to the old places.
  const updateNodeInternals = useUpdateNodeInternals();
  // biome-ignore lint/correctness/useExhaustiveDependencies: the canvas measures dots only when it is told of new ones
  useEffect(() => updateNodeInternals(id), [id, drawn, updateNodeInternals]);
  const dot = cn(DOT, '!border-(--bm-blue) !bg-(--bm-surface-raised)');
  return (
    <NodeCard
      look={selected ? 'border-primary ring-3 ring-primary/25' : border}
      tile={
        <div className={cn('grid size-20 place-items-center rounded-lg', bg, icon)}>
          <IconRenderer icon={getNodeIcon(nodeType)} size={36} strokeWidth={1.5} alt="" />
        </div>
      }
      title={label}
      note={getNodeTypeDisplayName(nodeType)}
      noteLook="text-faint"
    >
      <Handle type="target" id="main" position={Position.Left} className={dot} />
      {outputs.map((output, i) => {
        // Spreads the dots evenly and keeps them off the corners: a single one sits at 50%, two at
        // about 33% and 67%, three at 25%, 50% and 75%.
        const top = `${((i + 1) / (outputs.length + 1)) * 100}%`;
        return (
          <Handle
            key={output}
            type="source"
            id={output}
            position={Position.Right}
            className={dot}
            style={{ top }}
          >
            {outputs.length > 1 ? (
              <span className="-translate-y-1/2 pointer-events-none absolute top-1/2 left-3.5 whitespace-nowrap rounded-sm bg-surface/80 px-1 text-2xs text-muted-foreground">
                {output}
              </span>
            ) : null}
          </Handle>
        );
      })}
    </NodeCard>
  );
}

/** A curve; back to a card in the same row it would lie behind the cards, so it leads around above them. */
function wayOf(ends: Parameters<typeof getBezierPath>[0]) {
  const { sourceX, sourceY, targetX, targetY } = ends;
  // Above zero when the target dot lies left of the source dot, which means the connection runs
  // backwards.
  const back = sourceX - targetX;
  const height = CARD_SIZE.initialHeight;
  // The curve serves for connections that run forward, and for those whose ends are at least a
  // card's height apart. From x 100 to x 300 `back` is -200, so the curve is taken; from x 500 to
  // x 100 at the same height it is 400, and the way leads around.
  if (back < 0 || Math.abs(sourceY - targetY) >= height) return getBezierPath(ends);
  // The further back, the higher: two of them don't lie on one line.
  const centerY = Math.min(sourceY, targetY) - 0.75 * height - back / 20;
  // `centerY` sets the level of the horizontal stretch, and y grows downwards. Were a card 100
  // high and both ends at y 200, going back 400 would put it at 200 - 75 - 20 = 105, and going
  // back 800 at 85, which is higher up.
  return getSmoothStepPath({ ...ends, centerY, borderRadius: 16 });
}

/** A connection with a button on it that takes it away. */
export function DeletableEdge({
  id,
  sourceX,
  sourceY,
  targetX,
  targetY,
  sourcePosition,
  targetPosition,
  style,
  markerEnd,
  selected,
  data,
}: EdgeProps<CanvasEdge>) {
  // Shared by the line and the label on it; either of them can bring up the button.
  const [hovered, setHovered] = useState(false);
  const { deleteElements } = useReactFlow();
  // Both path functions return the path first and then the point for a label, so the button sits
  // on the line whichever way was chosen.
  const [path, x, y] = wayOf({
    sourceX,
    sourceY,
    targetX,
    targetY,
    sourcePosition,
    targetPosition,
  });
  // Only defaults: the edge's own `style` is spread after them and wins.
  const stroke = data?.isTriggerConnection
    ? { stroke: '#f59e0b', strokeWidth: 3 }
    : { stroke: '#3b82f6', strokeWidth: 2 };
  // Goes on the wide line and on the label's box alike. When the pointer moves from the line onto
  // the button it leaves the one and enters the other; with the line alone listening, the button
  // would vanish just as it is reached.
  const hover = { onMouseEnter: () => setHovered(true), onMouseLeave: () => setHovered(false) };
  // An `interactionWidth` of 0 switches off the invisible line that React Flow would add for the
  // pointer. The transparent path, 20 wide, takes its place and carries the hover handlers. The
  // label is HTML drawn outside the SVG, so it is moved to its point by a transform and has to
  // turn pointer events on for itself.
  return (
    <>
      <BaseEdge path={path} markerEnd={markerEnd} style={{ ...stroke, ...style }} interactionWidth={0} />
      <path d={path} fill="none" stroke="transparent" strokeWidth={20} {...hover} />
      <EdgeLabelRenderer>
        <div
          className="nodrag nopan pointer-events-auto absolute flex items-center gap-1"
          style={{ transform: `translate(-50%, -50%) translate(${x}px, ${y}px)` }}
          {...hover}
        >
          {data?.label ? (
            <span className="rounded-full border bg-raised px-2 py-px text-2xs">{data.label}</span>
          ) : null}
          {hovered || selected ? (
            <button
              type="button"
              title="Delete connection"
              aria-label="Delete connection"
              onClick={(event) => {
                // Keeps the click from rising to handlers further up, so that it counts only as a
                // deletion.
                event.stopPropagation();
                // Removal goes through React Flow and not through a list kept here, so the canvas
                // learns of it by its usual change handlers.
                void deleteElements({ edges: [{ id }] });
              }}
              className="bm-focus grid size-5 place-items-center rounded-full bg-destructive text-white shadow-sm"
            >
              <X aria-hidden="true" className="size-3" />
            </button>
          ) : null}
        </div>
      </EdgeLabelRenderer>
    </>
  );
}
