'use client';

import { Plus, X } from 'lucide-react';
import { useRef } from 'react';
import {
  Button,
  IconButton,
  Menu,
  MenuContent,
  MenuItem,
  MenuLabel,
  MenuTrigger,
} from '@/src/components/kit';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import { isLinked, outputsOf } from './workflow-graph.pure';

/**
 * The callbacks report what the user asked for and change nothing here: the list follows once new
 * edges come down as props.
 */
export interface NodeLinks {
  /**
   * May hold edges of the whole workflow, since Output picks out those that start at its node.
   */
  edges: readonly CanvasEdge[];
  /**
   * Output is the name of the way out, as outputsOf gives it, and target is the id of the node to
   * reach.
   */
  onConnect: (output: string, target: string) => void;
  onDisconnect: (edge: CanvasEdge) => void;
}

/** The ways on from a node as a list: what is drawn from dot to dot on the canvas, for whoever doesn't draw. */
export function LeadsTo({
  node,
  nodes,
  ...links
}: { node: CanvasNode; nodes: readonly CanvasNode[] } & NodeLinks) {
  // Worked out from the parameters as well as the type, so a changed setting can change the list.
  // An edge whose handle is not among these outputs appears under none of them.
  const outputs = outputsOf(node.data.nodeType, node.data.parameters);
  return (
    <section aria-label="Leads to" className="mt-5 border-t pt-4">
      <h3 className="mb-1.5 font-medium text-sm">Leads to</h3>
      {outputs.map((output) => (
        <Output
          key={output}
          name={outputs.length > 1 ? output : undefined}
          output={output}
          node={node}
          nodes={nodes}
          {...links}
        />
      ))}
    </section>
  );
}

/**
 * One way out, with its connections and the menu for a new one. The name is left out where a node
 * has a single output, while output is still needed to match edges and to connect.
 */
function Output({
  name,
  output,
  node,
  nodes,
  edges,
  onConnect,
  onDisconnect,
}: { name?: string; output: string; node: CanvasNode; nodes: readonly CanvasNode[] } & NodeLinks) {
  const add = useRef<HTMLButtonElement>(null);
  // An edge without a source handle counts as leaving by “main”: { source: 'a', sourceHandle: null
  // } is listed under “main” of node a and under no other output.
  const used = edges.filter(
    ({ source, sourceHandle }) => source === node.id && (sourceHandle ?? 'main') === output,
  );
  // Leaves out the node itself, anything on the canvas that isn't a workflow node, and targets
  // this output already reaches at their “main” input.
  const free = nodes.filter(
    ({ id, type }) =>
      type === 'workflowNode' &&
      id !== node.id &&
      !isLinked(edges, { source: node.id, target: id, sourceHandle: output, targetHandle: 'main' }),
  );
  // An edge can name a target that isn't among the nodes; its line then gets an empty text instead
  // of throwing.
  const labelOf = (id: string) => nodes.find((one) => one.id === id)?.data.label ?? '';
  return (
    <div className="mb-3 last:mb-0">
      {name ? <h4 className="mb-1 text-muted-foreground text-xs">{name}</h4> : null}
      <ul className="empty:hidden">
        {used.map((edge) => (
          <li key={edge.id} className="flex items-center gap-2 py-0.5 text-sm">
            <span className="min-w-0 flex-1 truncate">{labelOf(edge.target)}</span>
            <IconButton
              size="xs"
              label={`Disconnect ${labelOf(edge.target)}`}
              onClick={() => {
                // Focus on a removed button would fall back to the page, and a keyboard user would
                // have to start over. The menu's button stays however many lines are left.
                onDisconnect(edge);
                // The button goes with its line.
                add.current?.focus();
              }}
            >
              <X />
            </IconButton>
          </li>
        ))}
      </ul>
      <Menu>
        <MenuTrigger asChild>
          <Button
            ref={add}
            size="xs"
            variant="outline"
            className="mt-1"
            aria-label={name ? `Connect ${name} to a node` : undefined}
          >
            <Plus aria-hidden="true" /> Connect to a node
          </Button>
        </MenuTrigger>
        <MenuContent>
          {free.length === 0 ? (
            <MenuLabel>No other node is left to connect. “Add node” adds one.</MenuLabel>
          ) : null}
          {free.map(({ id, data }) => (
            <MenuItem key={id} onSelect={() => onConnect(output, id)}>
              {data.label}
            </MenuItem>
          ))}
        </MenuContent>
      </Menu>
    </div>
  );
}
