'use client';

import { Bot, Plus, Trash2 } from 'lucide-react';
import { Fragment, useState } from 'react';
import { toast } from 'sonner';
import type { WorkspaceSubAgent } from '@/common/records/workspace-agent';
import { messageOf } from '@/common/text/error-message.pure';
import {
  Badge,
  Button,
  ConfirmDialog,
  cn,
  ErrorNote,
  IconButton,
  labelChipStyle,
  labelColor,
  PageHeading,
  Skeleton,
  Switch,
} from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import { AgentSkills } from './agent-skills';
import { DEFAULT_AGENT, DefaultAgentPanel } from './default-agent-panel';
import { ageText, domainOf } from './domains.pure';
import { NewSubAgentDialog } from './new-sub-agent-dialog';
import { SubAgentAvatar } from './sub-agent-fields';
import { SubAgentForm } from './sub-agent-form';
import { deleteWorkspaceAgent, readWorkspaceAgents, saveWorkspaceAgent } from './sub-agents';
import { useWorkspaceRead } from './use-workspace-read';
import { WorkspaceGate } from './workspace-gate';

/** The specialists that work in the open project's workspace on this computer. */
export function WorkspaceAgentsPage() {
  const projectId = useProjectStore(({ id }) => id);
  // The key mounts the list afresh for another project, so a selection or an open dialog doesn't
  // carry over to agents it doesn't belong to.
  return (
    <WorkspaceGate>
      <SubAgents key={projectId} projectId={projectId} />
    </WorkspaceGate>
  );
}

/**
 * Holds the list on the left and the chosen agent on the right. Rows only report clicks; reading,
 * saving and deleting are done here, and each change ends in a reload, so the list shows what is
 * stored.
 */
function SubAgents({ projectId }: { projectId: string }) {
  const {
    data: agents,
    error,
    reload,
    change,
  } = useWorkspaceRead(`agents?projectId=${projectId}`, () => readWorkspaceAgents(projectId));
  // An id and not the record, so that a reload brings the fresh record into the form. Null stands
  // for the default agent.
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const [creating, setCreating] = useState(false);
  // Keeps the record itself, because the dialog needs the name as well as the id.
  const [deleting, setDeleting] = useState<WorkspaceSubAgent | null>(null);
  // An id that is no longer in the list gives undefined, and the page falls back to the default
  // agent. That is why deleting the selected agent needs no reset of `selectedId`.
  const selected = agents?.find(({ id }) => id === selectedId);

  const enable = async (agent: WorkspaceSubAgent, enabled: boolean) => {
    // Moves the switch at once, ahead of the save, so that it doesn't lag behind the click.
    change((known) => known.map((entry) => (entry.id === agent.id ? { ...agent, enabled } : entry)));
    // The failure is caught here so that the reload below runs either way; after a failed save it
    // replaces the switch's early state with the stored one.
    await saveWorkspaceAgent(agent, { enabled }).catch((failure) => {
      console.error('Failed to save agent config:', failure);
      toast.error(`${agent.name} couldn’t be switched ${enabled ? 'on' : 'off'}. Try again.`);
    });
    await reload();
  };

  // Shown once the agents have been read. An empty list counts as read, so the first agent can be
  // created from here too.
  const create = (
    <Button size="sm" onClick={() => setCreating(true)}>
      <Plus aria-hidden="true" />
      New agent
    </Button>
  );
  return (
    <div className="@container flex h-full flex-col">
      <PageHeading
        title="AI agents"
        description="Specialists of this project, each with its own instructions and folder on this computer. To have work done as one of them does it, type @ in your message and choose its skill."
        className="px-6 pb-4"
      >
        {agents ? create : null}
      </PageHeading>
      {error ? (
        <ErrorNote
          reason={`The project’s agents couldn’t be read. ${error.message}`}
          onRetry={reload}
          className="mx-6 mb-4"
        />
      ) : null}
      {agents === null ? (
        error ? null : (
          <div className="space-y-2 px-6">
            <Skeleton className="h-14" />
            <Skeleton className="h-14" />
          </div>
        )
      ) : (
        <div className="flex min-h-0 flex-1 border-t @max-3xl:flex-col">
          <ul
            aria-label="Agents"
            className="w-76 shrink-0 space-y-px overflow-y-auto border-r p-2 @max-3xl:max-h-[40%] @max-3xl:w-full @max-3xl:border-r-0 @max-3xl:border-b"
          >
            <li>
              <button
                type="button"
                aria-current={selected ? undefined : true}
                onClick={() => setSelectedId(null)}
                className={cn(
                  'bm-focus flex w-full items-center gap-2.5 rounded-md px-2.5 py-2 text-left hover:bg-accent',
                  !selected && 'bg-primary-soft text-link hover:bg-primary-soft',
                )}
              >
                <Bot aria-hidden="true" className="mx-1 size-5 shrink-0" />
                <span className="min-w-0 truncate font-medium">{DEFAULT_AGENT}</span>
              </button>
            </li>
            {agents.length === 0 ? (
              <li className="px-2.5 py-3 text-muted-foreground">
                Create a specialist for work that needs its own instructions, such as research or support.
              </li>
            ) : null}
            {agents.map((agent) => (
              <Row
                key={agent.id}
                agent={agent}
                selected={agent === selected}
                onSelect={() => setSelectedId(agent.id)}
                onEnable={(enabled) => enable(agent, enabled)}
                onDelete={() => setDeleting(agent)}
              />
            ))}
          </ul>
          <div className="min-h-0 min-w-0 flex-1 overflow-y-auto">
            {selected ? (
              <Fragment key={selected.id}>
                <SubAgentForm agent={selected} onSaved={reload} />
                <div className="border-t">
                  <AgentSkills projectId={projectId} agentId={selected.id} name={selected.name} />
                </div>
              </Fragment>
            ) : (
              <DefaultAgentPanel projectId={projectId} />
            )}
          </div>
        </div>
      )}
      {creating ? (
        <NewSubAgentDialog
          projectId={projectId}
          onClose={() => setCreating(false)}
          onCreated={async ({ id }) => {
            // The list is read before the new id is selected. The other way round, the id would
            // match no agent yet and the default agent's panel would show in between.
            await reload();
            setSelectedId(id);
            setCreating(false);
          }}
        />
      ) : null}
      {deleting ? (
        <ConfirmDialog
          title={`Delete ${deleting.name}?`}
          description="Its own folder in Brimlet goes with it: instructions, skills, memory and everything it made there. A folder that you chose for it stays."
          action="Delete agent"
          onClose={() => setDeleting(null)}
          onConfirm={async () => {
            // The failure is handed back to the dialog as a sentence and not thrown; null means
            // that the agent was deleted.
            try {
              await deleteWorkspaceAgent(deleting);
            } catch (failure) {
              console.error('Failed to delete sub-agent:', failure);
              return `${deleting.name} couldn’t be deleted. Try again. ${messageOf(failure)}`;
            }
            // Runs only after a successful deletion. The row disappears with the new list, and if
            // it was selected, the default agent takes its place.
            await reload();
            return null;
          }}
        />
      ) : null}
    </div>
  );
}

/**
 * One agent in the list, with three separate targets: the row selects, the switch turns the agent
 * on or off, and the bin asks for its deletion.
 */
function Row({
  agent,
  selected,
  onSelect,
  onEnable,
  onDelete,
}: {
  agent: WorkspaceSubAgent;
  /**
   * The list compares by identity. That works because the selected record is looked up in the same
   * array that the rows are made from.
   */
  selected: boolean;
  onSelect: () => void;
  onEnable: (enabled: boolean) => void;
  onDelete: () => void;
}) {
  // Can be empty for a domain that isn't known; the badge then shows the raw text of
  // `agent.domain`.
  const domain = domainOf(agent.domain);
  // Only a known domain other than "general" gets its own colour. The others share the plain
  // secondary badge.
  const coloured = domain && domain.value !== 'general';
  // `relative` on the item bounds the name button's stretched `after` layer; without it that layer
  // would spread over an outer box. The switch and the delete button are `relative` too and come
  // later in the markup, so they lie on top and their clicks don't select the row.
  return (
    <li
      className={cn(
        'relative flex items-center gap-2.5 rounded-md px-2.5 py-2 transition-colors hover:bg-accent',
        selected && 'bg-primary-soft hover:bg-primary-soft',
      )}
    >
      <SubAgentAvatar agent={agent} size={28} />
      <div className="min-w-0 flex-1">
        {/* The whole row chooses; what else it holds lies above this button's reach. */}
        <button
          type="button"
          aria-current={selected || undefined}
          onClick={onSelect}
          className={cn(
            'block w-full truncate text-left font-medium outline-none after:absolute after:inset-0 after:rounded-md focus-visible:after:ring-2 focus-visible:after:ring-primary',
            selected && 'text-link',
          )}
        >
          {agent.name}
        </button>
        <div className="mt-0.5 flex items-center gap-1.5 text-faint text-xs">
          <Badge
            variant={coloured ? 'default' : 'secondary'}
            style={coloured ? labelChipStyle(labelColor(agent.domain)) : undefined}
            className="min-w-0 shrink px-1.5 text-2xs"
          >
            <span className="truncate">{domain?.label ?? agent.domain}</span>
          </Badge>
          <span className="shrink-0">{ageText(agent.createdAt)}</span>
        </div>
      </div>
      <Switch
        aria-label={`Enable ${agent.name}`}
        className="relative"
        checked={agent.enabled}
        onCheckedChange={onEnable}
      />
      <IconButton
        size="xs"
        label={`Delete ${agent.name}`}
        title="Delete"
        className="relative"
        onClick={onDelete}
      >
        <Trash2 aria-hidden="true" />
      </IconButton>
    </li>
  );
}
