'use client';

import {
  ArrowLeft,
  Check,
  ChevronRight,
  Copy,
  Info,
  KeyRound,
  Lock,
  Variable,
  Workflow as WorkflowIcon,
  Zap,
} from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { to } from '@/common/daemon/routes';
import { NodeType, Workflow, type WorkflowTrigger } from '@/common/records/workflow';
import { getNodeColors, getNodeIcon } from '@/src/components/connections/node-types';
import {
  Button,
  cn,
  IconButton,
  IconRenderer,
  Modal,
  Popover,
  PopoverContent,
  PopoverTrigger,
  Spinner,
} from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import {
  nodeReference,
  referenceTo,
  schemaToVariableFields,
  typeBadge,
  upstreamNodes,
  VARIABLE_REFERENCE_CATALOGUE,
  type VariableField,
} from './variable-fields.pure';

/**
 * Everything is optional. Without `projectId` or `workflowId` there is no path to fetch from, and
 * without `currentNodeId` every node but the triggers is offered.
 */
export interface VariableMenuProps {
  nodes?: CanvasNode[];
  edges?: CanvasEdge[];
  currentNodeId?: string;
  projectId?: string;
  workflowId?: string;
}

/**
 * For an event, `body` and `query` stay undefined. The list of fields is then empty, and the menu
 * offers only the reference to everything.
 */
interface TriggerFindings {
  kind: 'webhook' | 'app_event' | null;
  body?: unknown;
  query?: unknown;
}

/**
 * A webhook wins wherever it stands in the list, because only it brings schemas: an event followed
 * by a webhook gives `webhook`. Of several webhooks the first one counts. Triggers of other types
 * give null, and the menu then shows no trigger inputs.
 */
function triggerOf(triggers: readonly WorkflowTrigger[]): TriggerFindings {
  const webhook = triggers.find(({ type }) => type === 'webhook');
  if (!webhook) return { kind: triggers.some(({ type }) => type === 'app_event') ? 'app_event' : null };
  // A webhook may have no settings yet. Without the empty object, taking `body` and `query` from
  // undefined would throw.
  const { body, query } = webhook.configuration.webhook ?? {};
  return { kind: 'webhook', body, query };
}

/** The button at a text field that puts a reference to other data of the workflow into it. */
export function VariableInsertMenu({
  onSelect,
  onInserted,
  ...sources
}: VariableMenuProps & { onSelect: (text: string) => void; onInserted: () => void }) {
  const [open, setOpen] = useState(false);
  // Tells a close after a choice from one by Escape or a click elsewhere. It is a ref because
  // nothing on screen depends on it.
  const hasChosen = useRef(false);
  return (
    <Popover open={open} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="xs" title="Insert variable">
          <Variable aria-hidden="true" /> Var
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="left"
        align="start"
        className="w-65 p-0"
        onCloseAutoFocus={() => {
          // The text field puts its cursor behind its last character here. In the click itself it
          // would still measure the text without the new reference, as React renders that only
          // afterwards.
          if (hasChosen.current) onInserted();
          // Set back, or the next close without a choice would count as one.
          hasChosen.current = false;
        }}
      >
        <p className="border-b px-3 py-2 font-medium text-sm">Insert Variable</p>
        <div className="max-h-80 overflow-y-auto p-1.5">
          <Choices
            {...sources}
            onSelect={(text) => {
              // The flag must be set before the popover closes, since the close handler reads it.
              onSelect(text);
              hasChosen.current = true;
              setOpen(false);
            }}
          />
        </div>
      </PopoverContent>
    </Popover>
  );
}

/** Made anew at each opening, so that it begins with the groups. */
function Choices({
  nodes = [],
  edges = [],
  currentNodeId,
  projectId,
  workflowId,
  onSelect,
}: VariableMenuProps & { onSelect: (text: string) => void }) {
  // `node` and `input` say which list is open. While both are null the groups show, and going back
  // sets the one in use to null again.
  const [node, setNode] = useState<CanvasNode | null>(null);
  const [input, setInput] = useState<'body' | 'query' | null>(null);
  // The condition stands in the argument because a hook has to be called at every render.
  const { data: variables } = useQuarnFetch(projectId && to('/projects/:projectId/env', { projectId }));
  // Follows the edges backwards: with a to b and b to c, node c is offered both a and b, but
  // nothing that comes after it.
  const upstream = upstreamNodes(nodes, edges, currentNodeId);

  const { data: workflow } = useQuarnFetch(workflowId && to('/workflows/:workflowId', { workflowId }), {
    reads: Workflow,
    query: { includeDetails: 'true' },
  });
  // Until the workflow has been read there are no triggers here, so the trigger group appears only
  // once the answer is in.
  const trigger = triggerOf(workflow?.triggers ?? []);

  // The returns below must stay behind all the hooks above, or their number would change from one
  // render to the next.
  if (input) {
    const prefix = `$input.${input}`;
    const title = input === 'body' ? 'Request Body' : 'Query Parameters';
    // Takes the schema under the same name as the chosen part. With `amount` as an integer in
    // `body`, the list gets one field, which is written as `{{$input.body.amount}}`. An undefined
    // schema gives an empty list and thus the hint in `none`.
    const fields = schemaToVariableFields(trigger[input]);
    return (
      <Fields
        title={title}
        prefix={prefix}
        all={`${prefix} (all)`}
        about={`All ${title.toLowerCase()}`}
        fields={fields}
        none={`No schema defined. Use ${prefix} to access all data.`}
        onBack={() => setInput(null)}
        onSelect={onSelect}
      />
    );
  }
  // A component of its own, so that the schema of a node's type is fetched only once that node is
  // chosen.
  if (node) return <NodeOutput node={node} onBack={() => setNode(null)} onSelect={onSelect} />;

  if (!trigger.kind && !variables?.length && upstream.length === 0) {
    return (
      <div className="px-3 py-5 text-center">
        <p className="text-sm">No variables available</p>
        <p className="mt-1 text-faint text-xs">
          Add triggers, environment variables, or connect nodes to see available variables.
        </p>
      </div>
    );
  }
  // Each group shows only when it has something in it. An event has a payload but no query, so it
  // gets one row where a webhook gets two.
  return (
    <>
      {trigger.kind ? (
        <Group icon={<Zap />} title="Trigger Inputs">
          <Row onClick={() => setInput('body')}>
            {trigger.kind === 'webhook' ? 'Request Body' : 'Event Payload'}
          </Row>
          {trigger.kind === 'webhook' ? <Row onClick={() => setInput('query')}>Query Parameters</Row> : null}
        </Group>
      ) : null}
      {variables?.length ? (
        <Group icon={<KeyRound />} title="Environment Variables">
          {variables.map(({ key, isSecret }) => (
            <VariableChip
              key={key}
              label={`$env.${key}`}
              value={`$env.${key}`}
              type="string"
              isSecret={isSecret}
              onSelect={onSelect}
            />
          ))}
        </Group>
      ) : null}
      {upstream.length > 0 ? (
        <Group icon={<WorkflowIcon />} title="Node Outputs">
          {upstream.map((each) => {
            const { bg, icon } = getNodeColors(each.data.nodeType);
            return (
              <Row key={each.id} onClick={() => setNode(each)}>
                <span className={cn('grid size-5 shrink-0 place-items-center rounded-sm', bg, icon)}>
                  <IconRenderer icon={getNodeIcon(each.data.nodeType)} size={12} alt="" />
                </span>
                <span className="truncate">{each.data.label || each.id}</span>
              </Row>
            );
          })}
        </Group>
      ) : null}
    </>
  );
}

/**
 * The fields come from the schema of the node's type, not from a run, so two nodes of one type
 * list the same fields and differ only in the name in the reference.
 */
function NodeOutput({
  node,
  onBack,
  onSelect,
}: {
  node: CanvasNode;
  onBack: () => void;
  onSelect: (text: string) => void;
}) {
  const { nodeType = 'default', label } = node.data;
  const { data: type, loading } = useQuarnFetch(to('/node-types/:name', { name: nodeType }), {
    reads: NodeType,
  });
  // Null means still loading and shows the spinner. An empty list means that the type describes no
  // output, and shows the hint instead.
  const fields = loading ? null : schemaToVariableFields(type?.output_schema);
  // A node without a label goes by its id, in the title as in the reference. A label with a blank
  // is put in brackets: “Send Mail” gives `$node['Send Mail'].output`.
  const name = label || node.id;
  return (
    <Fields
      title={name}
      prefix={`${nodeReference(name)}.output`}
      shown=".output"
      all=".output (all)"
      about="All output data from this node"
      fields={fields}
      none="No schema available. Use .output to access all data."
      onBack={onBack}
      onSelect={onSelect}
    />
  );
}

/**
 * Shared by trigger inputs and node outputs. What is listed and what is written can differ: a
 * node's field shows as `.output.id`, while its chip writes the whole path with the node's name.
 */
function Fields({
  title,
  prefix,
  shown = prefix,
  all,
  about,
  fields,
  none,
  onBack,
  onSelect,
}: {
  title: string;
  /**
   * Without braces, which the chip adds when it is clicked. A field's path is joined to it with a
   * dot.
   */
  prefix: string;
  /** What stands before a field in the list. */
  shown?: string;
  /**
   * Only the label of the first chip. What that chip writes is the bare prefix, so it works
   * without any schema.
   */
  all: string;
  about: string;
  /** Null while they are read. */
  fields: VariableField[] | null;
  /**
   * Shown once the fields are read and there are none.
   */
  none: string;
  onBack: () => void;
  onSelect: (text: string) => void;
}) {
  return (
    <>
      <button
        type="button"
        onClick={onBack}
        className="bm-focus mb-1 flex w-full items-center gap-2 rounded-sm px-2 py-1.5 text-left font-medium text-sm hover:bg-accent"
      >
        <ArrowLeft aria-hidden="true" className="size-3.5 shrink-0 text-muted-foreground" />
        <span className="truncate">{title}</span>
      </button>
      <VariableChip label={all} value={prefix} type="object" description={about} onSelect={onSelect} />
      {fields === null ? <Spinner className="px-2 py-2" /> : null}
      {fields?.map(({ value, type, description }) => (
        <VariableChip
          key={value}
          label={`${shown}.${value}`}
          value={`${prefix}.${value}`}
          type={type}
          description={description}
          onSelect={onSelect}
        />
      ))}
      {fields?.length === 0 ? <p className="px-2 py-2 text-faint text-xs">{none}</p> : null}
    </>
  );
}

function Group({ icon, title, children }: { icon: ReactNode; title: string; children: ReactNode }) {
  return (
    <section className="mb-1.5 last:mb-0">
      <h3 className="flex items-center gap-1.5 px-2 py-1 text-faint text-xs [&_svg]:size-3">
        {icon}
        {title}
      </h3>
      {children}
    </section>
  );
}

/**
 * Leads on to a further list and writes nothing into the text, unlike a `VariableChip`.
 */
function Row({ onClick, children }: { onClick: () => void; children: ReactNode }) {
  return (
    <button
      type="button"
      onClick={onClick}
      className="bm-focus flex w-full items-center gap-2 rounded-sm px-2 py-1.5 text-left text-sm hover:bg-accent"
    >
      {children}
      <ChevronRight aria-hidden="true" className="ml-auto size-3.5 shrink-0 text-faint" />
    </button>
  );
}

/**
 * The end of each way through the menu: a click wraps the path in braces and hands it up, so
 * `$env.REGION` arrives in the text as `{{$env.REGION}}`.
 */
function VariableChip({
  label,
  value,
  type,
  description,
  isSecret = false,
  onSelect,
}: {
  label: string;
  /** The path that the reference names. */
  value: string;
  type: string;
  /**
   * An empty one is turned into undefined, so that the button gets no title at all.
   */
  description?: string;
  /**
   * Adds the lock and changes nothing else: what is written is the variable's name, not its value.
   */
  isSecret?: boolean;
  onSelect: (text: string) => void;
}) {
  return (
    <button
      type="button"
      title={description || undefined}
      onClick={() => onSelect(referenceTo(value))}
      className="bm-focus flex w-full items-center gap-2 rounded-sm px-2 py-1.5 text-left hover:bg-accent"
    >
      <span className="min-w-0 flex-1 truncate font-mono text-xs">{label}</span>
      {isSecret ? <Lock aria-label="Secret" className="size-3 shrink-0 text-faint" /> : null}
      <span className="shrink-0 rounded-sm bg-muted px-1 text-2xs text-muted-foreground">
        {typeBadge(type)}
      </span>
    </button>
  );
}

/** Lists how references are written, to copy from. */
export function VariableReferenceDialog() {
  const [open, setOpen] = useState(false);
  // Holds the copied text, not just a yes or no, so that the tick shows at the entry it came from.
  const [copied, setCopied] = useState<string | null>(null);

  // Takes the tick away after 1.5 seconds. Copying another entry meanwhile clears the old timer,
  // so the new tick gets its full time. Copying the same one again changes no state, and the first
  // timer goes on.
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(null), 1500);
    return () => clearTimeout(timer);
  }, [copied]);

  // The browser can refuse the clipboard, and where `navigator.clipboard` is undefined the call
  // throws; both end in the message. The tick is set only after the writing has succeeded.
  const copy = async (text: string) => {
    try {
      await navigator.clipboard.writeText(text);
      setCopied(text);
    } catch {
      toast.error('Couldn’t copy. Select the text and copy it by hand.');
    }
  };

  // An entry shows one text and copies another: `{{$input.body.field}}` is shown, but
  // `{{$input.body.}}` is copied, ready for the name of a field.
  return (
    <>
      <Button variant="ghost" size="sm" title="Variable reference" onClick={() => setOpen(true)}>
        <Info aria-hidden="true" /> Variables
      </Button>
      {open ? (
        <Modal
          title="Workflow Variables"
          description="Use these patterns to reference data from triggers, other nodes, and environment variables."
          onClose={() => setOpen(false)}
        >
          <div className="space-y-5">
            {VARIABLE_REFERENCE_CATALOGUE.map(({ category, color, variables }) => (
              <section key={category}>
                <h3 className="mb-1.5 font-medium text-2xs uppercase tracking-wide" style={{ color }}>
                  {category}
                </h3>
                {variables.map((variable) => (
                  <div
                    key={variable.syntax}
                    className="mb-1 flex items-center gap-2 rounded-md bg-muted py-1 pr-1 pl-2.5"
                  >
                    <code className="min-w-0 flex-1 truncate font-mono text-xs" style={{ color }}>
                      {variable.syntax}
                    </code>
                    <IconButton
                      size="xs"
                      label={`Copy ${variable.copy}`}
                      onClick={() => void copy(variable.copy)}
                    >
                      {copied === variable.copy ? <Check className="text-success" /> : <Copy />}
                    </IconButton>
                  </div>
                ))}
                <p className="mt-1.5 text-muted-foreground text-xs">{variables[0]?.desc}</p>
              </section>
            ))}
          </div>
        </Modal>
      ) : null}
    </>
  );
}
