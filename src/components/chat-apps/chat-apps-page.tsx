'use client';

import { Ellipsis, MessageCircle, Pause, Play, Plus, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { AiAutomation } from '@/common/records/automation';
import { messageOf } from '@/common/text/error-message.pure';
import { plural } from '@/common/text/title-case.pure';
import {
  deleteAiAutomation,
  getAiAutomationsByProjectId,
  updateAiAutomation,
} from '@/src/actions/automations';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { useEntered } from '@/src/components/common/use-entered';
import {
  Button,
  ConfirmDialog,
  cn,
  EmptyState,
  ErrorNote,
  IconButton,
  Menu,
  MenuContent,
  MenuItem,
  MenuTrigger,
  PageHeading,
  Spinner,
  useChosen,
} from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import { AutomationDetail, AutomationPicture, AutomationStatus } from './automation-detail';
import { NewAutomationDialog } from './automation-dialog';
import { useTriggers } from './use-triggers';

/** Chat apps whose messages become work for an agent. */
export function ChatAppsPage() {
  const projectId = useProjectStore(({ id }) => id);
  // Without a project there is nothing to ask the cloud for, so `ChatApps` is mounted only with an
  // id and can rely on it.
  if (!projectId)
    return <p className="p-8 text-center text-muted-foreground">Please select a project first.</p>;
  return (
    <div className="@container h-full">
      <ChatApps key={projectId} projectId={projectId} />
    </div>
  );
}

/**
 * Both the draft to start with and what it is reset to after creating.
 */
const EMPTY = { name: '', description: '' };

/**
 * Holds the list, the choice and the dialogs. Rows only report what was clicked; the calls to the
 * cloud are made here and followed by `reload`, which brings the new state to the list and the
 * detail alike.
 */
function ChatApps({ projectId }: { projectId: string }) {
  // The project is part of the key, so the lists of two projects are kept apart. `data` stays
  // undefined until the first read, and the empty states wait for it, so they don't show while
  // loading.
  const { data, error, loading, reload } = useCloudRead(
    `automations?project=${projectId}`,
    () => getAiAutomationsByProjectId(projectId),
    { about: { kind: 'automations', of: { projectId } } },
  );
  const [creating, setCreating] = useState(false);
  // The whole automation rather than a flag, as the dialog needs its name for the question and its
  // id for the deletion. Null means no dialog.
  const [deleting, setDeleting] = useState<AiAutomation | null>(null);
  // Kept here and not in the dialog, which is unmounted on closing; that way the text is still
  // there when it is opened again.
  const [draft, setDraft] = useEntered(`new automation ${projectId}`, EMPTY);
  // Choosing goes by id, so the choice can be found again in a freshly read list. The rows compare
  // `selected` by identity, which needs it to be an entry of this very `data`.
  const [selected, select] = useChosen(data ?? [], ({ id }) => id);

  // Catches the failure itself and tells it in a toast, so the caller can leave the promise alone
  // with `void`.
  const act = async (what: string, run: () => Promise<unknown>) => {
    try {
      await run();
    } catch (failure) {
      console.error(`Failed to ${what} automation:`, messageOf(failure));
      toast.error(`The automation couldn’t be changed. ${messageOf(failure)}`);
    }
    // Outside the `try`, so the list is read again after a failure too and shows what is really
    // stored.
    reload();
  };

  // Unlike `act` it gives the failure back as a text, for the confirm dialog to deal with, and
  // shows no toast. Null means it was deleted, and only then is the list read again.
  const remove = async (id: string): Promise<string | null> => {
    try {
      await deleteAiAutomation(id);
      reload();
      return null;
    } catch (failure) {
      return messageOf(failure);
    }
  };

  // A click on the menu's toggle sends `paused` for an active automation and `active` for one of
  // any other status, which is the same test that labels the menu item. The pane on the right
  // stays blank until `data` is there.
  return (
    <div className="flex h-full min-h-0 @max-2xl:flex-col">
      <aside className="flex w-80 shrink-0 flex-col border-r @max-2xl:max-h-1/2 @max-2xl:w-full @max-2xl:border-r-0 @max-2xl:border-b">
        <div className="px-4 pb-3">
          <PageHeading
            title="Chat Apps"
            description="Connect chat apps to your AI agent via webhooks"
            back={{ href: '/quarn/workflow', label: 'Workflows' }}
          >
            <Button size="sm" onClick={() => setCreating(true)}>
              <Plus aria-hidden="true" /> New
            </Button>
          </PageHeading>
        </div>
        <div className="min-h-0 flex-1 overflow-y-auto px-2 pb-4">
          {error ? <ErrorNote className="m-2" reason={error.message} onRetry={reload} /> : null}
          {loading ? <Spinner className="w-full justify-center py-10" /> : null}
          {data?.length === 0 ? (
            <EmptyState
              title="No automations yet"
              action={
                <Button size="sm" onClick={() => setCreating(true)}>
                  Create Automation
                </Button>
              }
            >
              Create your first automation to connect chat apps
            </EmptyState>
          ) : null}
          <ul className="space-y-0.5">
            {data?.map((automation) => (
              <AutomationListItem
                key={automation.id}
                automation={automation}
                selected={automation === selected}
                onSelect={() => select(automation.id)}
                onToggle={() =>
                  void act('update', () =>
                    updateAiAutomation(automation.id, {
                      status: automation.status === 'active' ? 'paused' : 'active',
                    }),
                  )
                }
                onDelete={() => setDeleting(automation)}
              />
            ))}
          </ul>
        </div>
      </aside>
      <section aria-label="Automation" className="min-w-0 flex-1 overflow-y-auto">
        {selected ? (
          <AutomationDetail automation={selected} onChanged={reload} />
        ) : data ? (
          <EmptyState
            icon={<MessageCircle />}
            title="Create an automation to get started"
            className="pt-40"
          />
        ) : null}
      </section>
      {deleting ? (
        <ConfirmDialog
          title={`Delete ${deleting.name}?`}
          description="Its webhooks, their keys and its history are deleted too. Messages that arrive then are lost."
          action="Delete"
          onConfirm={() => remove(deleting.id)}
          onClose={() => setDeleting(null)}
        />
      ) : null}
      {creating ? (
        <NewAutomationDialog
          projectId={projectId}
          draft={draft}
          onDraft={setDraft}
          onClose={() => setCreating(false)}
          onCreated={({ id }) => {
            // The text has served its purpose once the automation exists; without this the next
            // new one would start with the same name.
            setDraft(EMPTY);
            // Chosen by id before the list that contains it has been read. The form closes the
            // dialog after this callback returns.
            select(id);
            reload();
          }}
        />
      ) : null}
    </div>
  );
}

/**
 * The menu lies over the row as a sibling of the button, since buttons must not be nested; `pr-9`
 * keeps the text clear of it. It is transparent until the row is hovered, something in it has the
 * focus or it is open, so the keyboard reaches it as well.
 */
function AutomationListItem({
  automation: { id, name, status, category, image_url },
  selected,
  onSelect,
  onToggle,
  onDelete,
}: {
  automation: AiAutomation;
  selected: boolean;
  onSelect: () => void;
  onToggle: () => void;
  onDelete: () => void;
}) {
  const active = status === 'active';
  // Each row reads its own triggers. Until they are there the line shows the category alone, or
  // "…" without one. An empty list is truthy, so zero webhooks are counted too.
  const { data: triggers } = useTriggers(id);
  return (
    <li className={cn('group relative rounded-md', selected ? 'bg-accent' : 'hover:bg-accent/60')}>
      <button
        type="button"
        aria-current={selected || undefined}
        onClick={onSelect}
        className="bm-focus flex w-full items-center gap-3 rounded-md p-2 pr-9 text-left"
      >
        <AutomationPicture url={image_url} icon={MessageCircle} />
        <span className="min-w-0 flex-1">
          <span className="flex items-center gap-2">
            <span className="truncate font-medium text-sm">{name}</span>
            <AutomationStatus status={status} />
          </span>
          <span className="block truncate text-faint text-xs">
            {[triggers && plural(triggers.length, 'webhook'), category].filter(Boolean).join(' · ') || '…'}
          </span>
        </span>
      </button>
      <div className="absolute top-3 right-1.5 opacity-0 focus-within:opacity-100 group-hover:opacity-100 has-data-[state=open]:opacity-100">
        <Menu>
          <MenuTrigger asChild>
            <IconButton size="xs" label={`More about ${name}`}>
              <Ellipsis />
            </IconButton>
          </MenuTrigger>
          <MenuContent align="end">
            <MenuItem onSelect={onToggle}>
              {active ? <Pause /> : <Play />} {active ? 'Pause' : 'Resume'}
            </MenuItem>
            <MenuItem variant="destructive" onSelect={onDelete}>
              <Trash2 /> Delete
            </MenuItem>
          </MenuContent>
        </Menu>
      </div>
    </li>
  );
}
