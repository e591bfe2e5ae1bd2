'use client';

import { Trash2, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { authConfigKey, toolkitOfActionSlug } from '@/common/connections/toolkits.pure';
import { useToolkits } from '@/src/components/connections/app-picker';
import {
  getNodeColors,
  getNodeIcon,
  getNodeTypeDisplayName,
  isAppNode,
} from '@/src/components/connections/node-types';
import { cn, IconButton, IconRenderer, Input, Switch } from '@/src/components/kit';
import type { CanvasEdge, CanvasNode, NodeChanges } from './canvas-records';
import { LeadsTo, type NodeLinks } from './leads-to';
import { APP_PANEL, NODE_PANELS } from './panels';
import { ParametersField } from './parameters-field';
import { triggerLogo } from './trigger-logo';
import { nameAfterChange } from './trigger-name.pure';
import { useHeld } from './use-held';
import type { WorkflowParameters } from './workflow-daemon-client';

/**
 * The line under the name. An app's action labelled just like its type gets “Integration node”
 * alone, as “Send mail · Integration node” below the name “Send mail” would say it twice.
 */
function kindOf(type: string, label: string, isApp: boolean): string {
  const name = getNodeTypeDisplayName(type);
  if (!isApp) return name;
  return name === label ? 'Integration node' : `${name} · Integration node`;
}

/** Whether it is an action of an app that can be connected; undefined until that is known. */
function useIsApp(projectId: string, type: string): boolean | undefined {
  // Drops the prefix in upper or lower case: “composio_GMAIL_SEND” becomes “GMAIL_SEND”.
  const toolkit = type.replace(/^composio_/i, '');
  // Three answers: false for a type that is no app node, true where the slug's toolkit is
  // recognised, and undefined where it isn't. The trailing “|| undefined” turns that last false
  // into “not known yet”, so that the list of toolkits can decide.
  const known = !isAppNode(type) ? false : toolkitOfActionSlug(toolkit) !== undefined || undefined;
  // A hook has to run on every render, so it stands before the early return even where the answer
  // is already known.
  const { toolkits, loading } = useToolkits(projectId);
  if (known !== undefined || loading) return known;
  // The type may be the name of a toolkit itself, so it is looked up both as it stands and as its
  // auth config key, ignoring case.
  const slugs = [toolkit, authConfigKey(toolkit)].map((slug) => slug.toLowerCase());
  return toolkits.some(({ slug }) => slugs.includes(slug.toLowerCase()));
}

/**
 * The settings of the chosen node or trigger: its name, and the panel of its kind. Give it the node's id as `key`, so
 * that nothing typed for one node ends up at the next.
 */
export function NodePanelHost({
  node,
  nodes,
  edges,
  projectId,
  workflowId,
  note,
  onChange,
  onConnect,
  onDisconnect,
  onDelete,
  onClose,
}: {
  node: CanvasNode;
  nodes: CanvasNode[];
  edges: CanvasEdge[];
  projectId: string;
  workflowId: string;
  /** Said above the panel. */
  note?: ReactNode;
  /**
   * Gets just what changed: a name, the parameters, both together, or whether a trigger is
   * enabled.
   */
  onChange: (changes: NodeChanges) => void;
  onConnect: NodeLinks['onConnect'];
  onDisconnect: NodeLinks['onDisconnect'];
  onDelete: () => void;
  onClose: () => void;
}) {
  const { nodeType, label, triggerData, enabled } = node.data;
  // A trigger keeps its settings in its configuration, other nodes in their parameters. A node
  // that has none yet starts with an empty object, so the panels needn't check for it.
  const parameters = triggerData ? { ...triggerData.configuration } : (node.data.parameters ?? {});
  const isApp = useIsApp(projectId, nodeType);
  // A panel made for the type wins over the general one for apps. With neither, the raw parameters
  // are shown, but not before isApp is known: otherwise they could appear for a moment and then be
  // swapped for the app's panel.
  const Panel = NODE_PANELS[nodeType] ?? (isApp ? APP_PANEL : undefined);
  // While isApp is undefined the node is described like an ordinary one.
  const kind = triggerData ? 'Trigger' : kindOf(nodeType, label, Boolean(isApp));
  const { bg, icon } = getNodeColors(nodeType);
  // A trigger's name may follow from its settings, so it is worked out from the old and the new
  // configuration. Both go out in one change, and the name is left out when it stays the same.
  const changeParameters = (next: WorkflowParameters) => {
    const name = triggerData ? nameAfterChange(label, triggerData.configuration, next) : label;
    onChange({ parameters: next, ...(name !== label && { name }) });
  };
  return (
    <div className="flex h-full flex-col">
      {/* As high without a second line: giving a name mustn't move what is being clicked below. */}
      <header className="flex min-h-17.5 items-center gap-2.5 border-b px-4 py-3">
        <span className={cn('grid size-8 shrink-0 place-items-center rounded-md', bg, icon)}>
          <IconRenderer icon={triggerLogo(triggerData) ?? getNodeIcon(nodeType)} size={16} alt="" />
        </span>
        <div className="min-w-0 flex-1">
          <NameField
            name={label}
            kind={kind}
            taken={nodes.flatMap(({ id, data }) => (id === node.id ? [] : [data.label]))}
            unique={!triggerData}
            onChange={(name) => onChange({ name })}
          />
        </div>
        {triggerData ? (
          <Switch
            checked={enabled !== false}
            aria-label="Starts the workflow"
            onCheckedChange={(on) => onChange({ enabled: on })}
          />
        ) : null}
        <IconButton size="xs" label="Delete" onClick={onDelete}>
          <Trash2 />
        </IconButton>
        <IconButton size="xs" label="Close" onClick={onClose}>
          <X />
        </IconButton>
      </header>
      <div data-node-fields className="min-h-0 flex-1 overflow-y-auto p-4">
        {note ? <div className="mb-4 text-muted-foreground text-xs">{note}</div> : null}
        {Panel ? (
          <Panel
            node={{ id: node.id, type: nodeType }}
            parameters={parameters}
            onParametersChange={changeParameters}
            projectId={projectId}
            workflowId={workflowId}
            nodes={nodes}
            edges={edges}
          />
        ) : isApp === undefined ? null : (
          <ParametersField parameters={parameters} onParametersChange={changeParameters} />
        )}
        <LeadsTo node={node} nodes={nodes} edges={edges} onConnect={onConnect} onDisconnect={onDisconnect} />
      </div>
    </div>
  );
}

/** References name nodes by their names, so that no two nodes may share one. */
function NameField({
  name,
  kind,
  taken,
  unique,
  onChange,
}: {
  name: string;
  kind: string;
  /**
   * The names of the other nodes; the node's own is left out, or it would clash with itself.
   */
  taken: readonly string[];
  /**
   * False for a trigger, which may share its name with another node.
   */
  unique: boolean;
  onChange: (name: string) => void;
}) {
  // What is typed stays here until the box loses focus, so half a name never reaches the workflow.
  const [text, setText] = useHeld(name);
  const wanted = text.trim();
  // Compared after trimming: “Write ” clashes with “Write”, but “write” doesn't, as case counts.
  const double = unique && taken.includes(wanted);
  // An empty or taken name puts the old one back, and an unchanged one reports nothing. Enter
  // merely blurs the box, so both ways of finishing come through here and a name is reported once.
  const take = () => {
    if (!wanted || double) setText(name);
    else if (wanted !== name) onChange(wanted);
  };
  return (
    <>
      <Input
        aria-label="Name"
        value={text}
        aria-invalid={double || undefined}
        onChange={(event) => setText(event.target.value)}
        onBlur={take}
        onKeyDown={(event) => event.key === 'Enter' && event.currentTarget.blur()}
        className="-ml-1.5 h-7 border-transparent bg-transparent px-1.5 font-medium"
      />
      {double ? (
        <p className="text-danger text-xs">Another node has this name.</p>
      ) : kind === name ? null : (
        <p className="text-faint text-xs">{kind}</p>
      )}
    </>
  );
}
