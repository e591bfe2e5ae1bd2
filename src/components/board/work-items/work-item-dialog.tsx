'use client';

import { useId, useLayoutEffect, useRef, useState } from 'react';
import { withChanges } from '@/common/daemon/json-changes.pure';
import { to } from '@/common/daemon/routes';
import type { WorkItemRow } from '@/common/records/work-item';
import {
  PRIORITY_META,
  STATUS_META,
  WORK_ITEM_AGENT_OPTIONS,
  WORK_ITEM_PRIORITIES,
  WORK_ITEM_STATUSES,
  type WorkItemStatus,
} from '@/common/tasks/work-items.pure';
import { useDialogChanges } from '@/src/components/common/use-changes';
import {
  Button,
  ConfirmDialog,
  ErrorNote,
  Field,
  Form,
  Input,
  Modal,
  Select,
  Textarea,
  useTry,
} from '@/src/components/kit';
import { offerFocus } from '@/src/components/kit/stray-clicks';
import { useTurn } from '@/src/quarn-client/turns';
import { getOrCreateProjectWorkspacePath } from '@/src/quarn-client/use-project-folder';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { CardFiles } from './card-files';
import { CardReport } from './card-report';

const STATUSES = WORK_ITEM_STATUSES.map((value) => ({ value, label: STATUS_META[value].label }));
const PRIORITIES = WORK_ITEM_PRIORITIES.map((value) => ({ value, label: PRIORITY_META[value].short }));
/** The kit's select has no empty value. */
const DEFAULT = 'default';
/**
 * An empty value means that no agent was chosen. It becomes `DEFAULT` for the select, and is
 * turned back when the card is sent.
 */
const AGENTS = WORK_ITEM_AGENT_OPTIONS.map(({ value, label }) => ({ value: value || DEFAULT, label }));
const NO_DESCRIPTION = 'Add a description so both people and agents know what done means.';

/**
 * Takes the text of the labels field apart: "a, b, , a" gives a and b. A repeated word keeps its
 * first place, since a set remembers the order of insertion.
 */
const wordsOf = (text: string) => [
  ...new Set(
    text
      .split(',')
      .map((word) => word.trim())
      .filter(Boolean),
  ),
];

/** What is stored, as the form would send it. */
const asSent = (value: unknown) => (typeof value === 'string' ? value.trim() || null : value);

/** Only what was changed here: meanwhile an agent may have moved the card on. */
const changesOf = (item: WorkItemRow, written: object) =>
  Object.fromEntries(
    Object.entries(written).filter(
      ([name, value]) => JSON.stringify(value) !== JSON.stringify(asSent(item[name as keyof WorkItemRow])),
    ),
  );

/** A new card, or one that is there to be changed. */
export function WorkItemDialog({
  projectId,
  item,
  status: column,
  dispatches = false,
  onSaved,
  onClose,
}: {
  projectId: string;
  item?: WorkItemRow;
  /** The column that a new card is added to. */
  status?: WorkItemStatus;
  /** An agent can be put on it. */
  dispatches?: boolean;
  /**
   * Called as soon as something was stored, even if starting the agent fails afterwards.
   */
  onSaved: () => void;
  onClose: () => void;
}) {
  const call = useQuarnAction();
  const form = useId();
  // Only a new card gets a name for keeping what was written, one for each project. An existing
  // card passes `null` and starts from its stored row. The fields are plain text here, labels
  // included, and get their stored form only when saving.
  const { shown, set, clear } = useDialogChanges(item ? null : `new card ${projectId}`, {
    title: item?.title ?? '',
    description: item?.description ?? '',
    status: (item?.status ?? column ?? 'backlog') as string,
    priority: (item?.priority ?? 'normal') as string,
    labels: item?.labels.join(', ') ?? '',
    owner: item?.ownerHuman ?? '',
    agent: item?.delegateAgentType || DEFAULT,
  });
  // Whatever was chosen for a card that was left half done: it comes where it is added now.
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each opening
  useLayoutEffect(() => {
    // The column goes over a status kept from an earlier opening. Without a column, as with the
    // "New card" button or an existing card, the status stays. As a layout effect it runs before
    // the browser paints, so the old status doesn't flash up.
    if (column) set({ status: column });
  }, []);
  const { title, description, status, priority, labels, owner, agent } = shown;
  const descriptionField = useRef<HTMLTextAreaElement>(null);
  const [deleting, setDeleting] = useState(false);
  // A new card has no id yet, so it has neither files nor a conversation to ask for.
  const names = item && { projectId, cardId: item.id };
  const { data: talk } = useQuarnFetch(
    names && dispatches && to('/projects/:projectId/work-items/:cardId/conversation', names),
  );
  const { isActive } = useTurn(talk ? { conversationId: talk.id } : null);

  // `known` is the row as it was when the dialog got it, and thus the base for telling what was
  // changed here.
  const change = async (known: WorkItemRow, written: Partial<Record<keyof WorkItemRow, unknown>>) => {
    const path = to('/projects/:projectId/work-items/:cardId', { projectId, cardId: known.id });
    const body = changesOf(known, written);
    // The field is present only if the labels were changed. An emptied list is truthy too, so
    // taking the last label away also comes through here.
    if (body.labels) {
      // They are stored as one: those that others added or took away since stay so.
      const now = await call({ path });
      // If the current labels can't be read, nothing is stored, and the failed reading is returned
      // as the outcome of the save.
      if (!now.ok) return now;
      // Three lists go in: the labels now, those from when the card was opened, and those wanted.
      // Opened with "bug, web" and changed to "bug, web, urgent", a card that now has "web,
      // design" gets "web, design, urgent".
      body.labels = withChanges(now.data.labels, known.labels, wordsOf(labels));
    }
    return call({ path, method: 'PATCH', body });
  };
  // A returned text is what the form shows as the error; returning nothing means that it went
  // well. `handsOver` is set by the button for agents only.
  const [busy, save, error] = useTry(item?.title ?? 'New work item', async (handsOver?: boolean) => {
    if (busy) return;
    // Only a new card must have a description. An existing one may be saved without, so that older
    // cards can still be changed.
    if (!item && !description.trim()) {
      if (descriptionField.current) offerFocus(descriptionField.current);
      return NO_DESCRIPTION;
    }
    // What a card no longer has is cleared; a new one goes without.
    const none = item ? null : undefined;
    // Texts are trimmed here and compared with stored ones that were trimmed in the same way, so
    // white space at the ends is no change. `undefined` fields drop out of the JSON, whereas
    // `null` is sent.
    const written = {
      title: title.trim(),
      description: description.trim() || none,
      status,
      priority,
      labels: wordsOf(labels),
      ownerHuman: owner.trim() || none,
      delegateAgentType: agent === DEFAULT ? none : agent,
    };
    const create = () =>
      call({ path: to('/projects/:projectId/work-items', { projectId }), method: 'POST', body: written });
    // Storing comes first, and the steps after it depend on it: no folder is made and no agent is
    // started for a card that couldn't be stored. `reply` is then the answer of the last step that
    // was taken.
    const saved = await (item ? change(item, written) : create());
    // Who opened nothing but the board has no folder for the agent to work in yet.
    if (saved.ok && item && handsOver) await getOrCreateProjectWorkspacePath(item.projectId);
    // The agent reads the card as it is written here.
    const reply =
      saved.ok && names && handsOver
        ? await call({ path: to('/projects/:projectId/work-items/:cardId/dispatch', names), method: 'POST' })
        : saved;
    // This looks at `saved` and not at `reply`. If only the start of the agent failed, the board
    // still has to show what was stored, while the dialog stays open with the reason.
    if (saved.ok) onSaved();
    if (reply.ok) {
      // What was written is forgotten only now, so a failed attempt leaves it there for another
      // try.
      clear?.();
      return void onClose();
    }
    const otherwise = item ? "Couldn't change this work item." : "Couldn't create this work item.";
    // The message of the failed request goes first. Without one, a stored card means that the
    // agent was the problem; otherwise the saving was.
    return reply.error.message || (saved.ok ? "Couldn't start an agent on this." : otherwise);
  });
  // Returns a text to show if it fails, and `null` once the card is gone. In the first case the
  // question stays open and the board isn't read again.
  const remove = async ({ id: cardId }: WorkItemRow) => {
    const path = to('/projects/:projectId/work-items/:cardId', { projectId, cardId });
    const reply = await call({ path, method: 'DELETE' });
    // Gone already, as when only an answer got lost.
    if (!reply.ok && reply.status !== 404) return reply.error.message || "Couldn't delete this work item.";
    // The board is told after a 404 as well, since its list still has the card.
    onSaved();
    onClose();
    return null;
  };
  // This stands below the hooks, because React needs them to run in the same order on every
  // render. The dialog itself stays mounted, so closing the question leads back to the form.
  if (item && deleting) {
    return (
      <ConfirmDialog
        title={`Delete “${item.title}”?`}
        description="This cannot be undone."
        action="Delete"
        onConfirm={() => remove(item)}
        onClose={() => setDeleting(false)}
      />
    );
  }
  return (
    <Modal
      title={item ? (item.key ?? 'Card') : 'New card'}
      about={item?.id}
      busy={busy}
      forgets={!item}
      lasts={!item}
      onClose={onClose}
      footer={
        <>
          {item ? (
            <Button
              size="sm"
              variant="ghost"
              className="mr-auto text-danger hover:text-danger"
              disabled={busy}
              onClick={() => setDeleting(true)}
            >
              Delete
            </Button>
          ) : (
            <Button
              size="sm"
              variant="ghost"
              disabled={busy}
              onClick={() => {
                // Cancel drops what was written for the new card. Closing the window in another
                // way skips this step, which is why a half-written card can come back.
                clear?.();
                onClose();
              }}
            >
              Cancel
            </Button>
          )}
          {item && dispatches && item.status !== 'done' ? (
            <Button size="sm" variant="outline" disabled={busy || isActive} onClick={() => void save(true)}>
              {isActive ? 'An agent is working on it' : 'Hand to an agent'}
            </Button>
          ) : null}
          <Button size="sm" type="submit" form={form} disabled={!title.trim()} loading={busy}>
            {item ? 'Save' : 'Create'}
          </Button>
        </>
      }
    >
      <Form id={form} onSubmit={save} className="space-y-3">
        <Input
          autoFocus
          aria-label="Title"
          placeholder="What is to be done?"
          maxLength={200}
          value={title}
          onChange={({ target }) => set({ title: target.value })}
        />
        <Textarea
          ref={descriptionField}
          rows={4}
          aria-label="Description"
          placeholder="When is it done?"
          value={description}
          onChange={({ target }) => set({ description: target.value })}
        />
        <div className="grid grid-cols-2 gap-3">
          <Field label="Status">
            {(field) => (
              <Select {...field} options={STATUSES} value={status} onChange={(status) => set({ status })} />
            )}
          </Field>
          <Field label="Priority">
            {(field) => (
              <Select
                {...field}
                options={PRIORITIES}
                value={priority}
                onChange={(priority) => set({ priority })}
              />
            )}
          </Field>
          <Field label="Owner">
            {(field) => (
              <Input {...field} value={owner} onChange={({ target }) => set({ owner: target.value })} />
            )}
          </Field>
          <Field label="Agent">
            {(field) => (
              <Select {...field} options={AGENTS} value={agent} onChange={(agent) => set({ agent })} />
            )}
          </Field>
        </div>
        <Field label="Labels">
          {(field) => (
            <Input
              {...field}
              placeholder="bug, frontend"
              value={labels}
              onChange={({ target }) => set({ labels: target.value })}
            />
          )}
        </Field>
        {error ? <ErrorNote compact reason={error} /> : null}
      </Form>
      {names ? <CardFiles {...names} /> : null}
      {item && dispatches ? <CardReport projectId={item.projectId} item={item} /> : null}
    </Modal>
  );
}
