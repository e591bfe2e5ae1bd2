'use client';

import { getViewportForBounds, useReactFlow } from '@xyflow/react';
import { type RefObject, useEffect, useEffectEvent, useRef } from 'react';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import { boundsOfNodes, CARD_SIZE } from './workflow-graph.pure';

export const MIN_ZOOM = 0.2;
/** Below it, the names of nodes can't be read. */
const READABLE_ZOOM = 0.6;
const duration = 200;

/** Which part of a workflow one sees. The panel beside the canvas must not push out of sight the node that it is about. */
export function useCanvasLook(area: RefObject<HTMLElement | null>, node: CanvasNode | undefined) {
  const { getNodes, getViewport, setCenter, setViewport } = useReactFlow<CanvasNode, CanvasEdge>();
  const takesInAll = useRef(false);

  /** False when that would make it smaller than it may be. */
  const fitAll = (smallest: number, options = {}) => {
    const [shown, place] = [getNodes(), area.current];
    if (shown.length === 0 || !place) return true;
    const { clientWidth, clientHeight } = place;
    const view = getViewportForBounds(boundsOfNodes(shown), clientWidth, clientHeight, MIN_ZOOM, 1, 0.05);
    if (view.zoom < smallest) return false;
    void setViewport(view, options);
    return true;
  };

  const centre = ({ position }: CanvasNode) => {
    const middle = CARD_SIZE.initialWidth / 2;
    const zoom = Math.max(getViewport().zoom, READABLE_ZOOM);
    void setCenter(position.x + middle, position.y + middle, { zoom, duration });
  };

  const uncover = ({ position }: CanvasNode) => {
    const { x, y, zoom } = getViewport();
    const edge = (position.x + CARD_SIZE.initialWidth) * zoom + x + 60;
    const hidden = edge - (area.current?.clientWidth ?? Number.POSITIVE_INFINITY);
    if (hidden > 0) void setViewport({ x: x - hidden, y, zoom }, { duration });
  };

  const look = useEffectEvent(() => {
    const isNew = takesInAll.current;
    takesInAll.current = false;
    if (!node) return;
    if (!isNew) uncover(node);
    else if (!fitAll(READABLE_ZOOM, { duration })) centre(node);
  });
  const id = node?.id;
  useEffect(() => {
    if (!id) return;
    // The canvas has its new width by then.
    const timer = setTimeout(() => look(), 100);
    return () => clearTimeout(timer);
  }, [id]);

  return {
    showAll: (options?: { duration: number }) => fitAll(MIN_ZOOM, options),
    /** The next look at a node takes in all others, too. */
    takeInAll() {
      takesInAll.current = true;
    },
  };
}
