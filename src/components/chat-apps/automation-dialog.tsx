'use client';

import { useState } from 'react';
import type { AiAutomation } from '@/common/records/automation';
import { messageOf } from '@/common/text/error-message.pure';
import {
  createAiAutomation,
  getAiAutomationsByProjectId,
  updateAiAutomation,
} from '@/src/actions/automations';
import { createNamed } from '@/src/actions/sent-once';
import { changedTexts } from '@/src/components/common/use-changes';
import { Button, ErrorNote, Field, Form, Input, Modal, Select, Textarea, useTry } from '@/src/components/kit';

/**
 * Each row becomes one option, its label joined from the last two parts: `general` reads "General
 * — answers and looks things up". The rows are typed as plain string arrays, hence the `!` on the
 * value.
 */
const CATEGORIES = [
  ['computer', 'Computer', 'works on your connected computer'],
  ['general', 'General', 'answers and looks things up'],
  ['operations', 'Operations', 'keeps orders, customers and lists in order'],
  ['data-analysis', 'Data analysis', 'reads numbers and explains them'],
  ['presentation', 'Presentation', 'makes slides'],
  ['graphic-design', 'Graphic design', 'makes pictures'],
].map(([value, label, description]) => ({ value: value!, label: `${label} — ${description}` }));

/**
 * Both are plain strings because they feed controlled inputs; an empty one stands for nothing
 * typed.
 */
export interface AutomationDraft {
  name: string;
  description: string;
}

/**
 * A description of blanks only becomes undefined, so "  " counts as none, while " Shop " becomes
 * "Shop".
 */
const trimmed = ({ name, description }: AutomationDraft) => ({
  name: name.trim(),
  description: description.trim() || undefined,
});

/** Keeps what was typed when it is closed without creating. */
export function NewAutomationDialog({
  projectId,
  draft,
  onDraft,
  onClose,
  onCreated,
}: {
  projectId: string;
  /**
   * Held by the caller, so it outlives this dialog, which is unmounted on closing.
   */
  draft: AutomationDraft;
  onDraft: (draft: AutomationDraft) => void;
  onClose: () => void;
  onCreated: (automation: AiAutomation) => void;
}) {
  return (
    <AutomationForm
      keeps
      title="New Automation"
      description="Create an automation to connect chat apps to your AI agent."
      action="Create"
      draft={draft}
      onDraft={onDraft}
      onClose={onClose}
      onSubmit={async () => {
        // The category isn't asked for here; each new automation starts with `computer` and can
        // get another one in the edit dialog.
        const fields = { ...trimmed(draft), project_id: projectId, category: 'computer' };
        const list = () => getAiAutomationsByProjectId(projectId);
        // Runs only once creating has succeeded, and before the form calls `onClose`. A rejection
        // skips both and leaves the dialog open.
        onCreated(await createNamed(fields, createAiAutomation, list));
      }}
    />
  );
}

export function EditAutomationDialog({
  automation,
  onClose,
  onSaved,
}: {
  automation: AiAutomation;
  onClose: () => void;
  onSaved: () => void;
}) {
  const { name, description, category: chosen } = automation;
  // State without a setter, so these stay the values the dialog opened with, even if `automation`
  // changes meanwhile. Changes are measured against them. A null description becomes an empty
  // string to suit the input.
  const [before] = useState({ name, description: description ?? '', category: chosen || 'computer' });
  const [draft, setDraft] = useState<AutomationDraft>(before);
  const [category, setCategory] = useState(before.category);
  return (
    <AutomationForm
      title="Edit Automation"
      description="Update the automation settings."
      action="Save"
      draft={draft}
      onDraft={setDraft}
      onClose={onClose}
      onSubmit={async () => {
        // `category` comes last because `draft` began as `before` and so still carries the old
        // category at run time; put earlier, the new choice would be overwritten. The description
        // is taken out to be handled by itself.
        const { description: words, ...changes } = changedTexts(before, { ...before, ...draft, category });
        // An emptied description has to leave too.
        const described = words === undefined ? {} : { description: words || null };
        // An unchanged description is left out, and one cleared from "Shop help" to "" goes as
        // null.
        await updateAiAutomation(automation.id, { ...changes, ...described });
        onSaved();
      }}
    >
      <Field label="Agent Category" hint="Determines which AI agent handles tasks from this automation.">
        {(control) => <Select {...control} value={category} options={CATEGORIES} onChange={setCategory} />}
      </Field>
    </AutomationForm>
  );
}

/**
 * The frame that both dialogs share: it holds no text itself but passes typing up through
 * `onDraft`, and leaves the actual saving to `onSubmit`. Further fields come as `children`, below
 * name and description.
 */
function AutomationForm({
  keeps,
  title,
  description,
  action,
  draft,
  onDraft,
  onSubmit,
  onClose,
  children,
}: {
  /** What was typed waits for whoever closes it. */
  keeps?: boolean;
  title: string;
  description: string;
  action: string;
  draft: AutomationDraft;
  onDraft: (draft: AutomationDraft) => void;
  onSubmit: () => Promise<void>;
  onClose: () => void;
  children?: React.ReactNode;
}) {
  // Closes only after `onSubmit` has resolved. On a failure the message is returned rather than
  // thrown, shows up as `error` below the form, and the dialog stays open with what was typed.
  const [busy, submit, error] = useTry(title, async () => {
    try {
      await onSubmit();
      onClose();
    } catch (failure) {
      console.error(`Failed to ${action.toLowerCase()} automation:`, failure);
      return messageOf(failure);
    }
  });
  // A name of blanks only doesn't count. The submit handler tests this as well as the button, so a
  // second submit while one is running does nothing.
  const ready = draft.name.trim() !== '' && !busy;
  // The button is handed to the modal as `action` and stands outside the form element. Its `form`
  // attribute ties it to the form's id, so the two have to stay the same.
  return (
    <Modal
      keeps={keeps}
      lasts={keeps}
      title={title}
      description={description}
      busy={busy}
      onClose={onClose}
      action={
        <Button size="sm" type="submit" form="automation" disabled={!ready} loading={busy}>
          {action}
        </Button>
      }
    >
      <Form id="automation" className="space-y-4" onSubmit={() => ready && submit()}>
        <Field label="Name">
          {(control) => (
            <Input
              {...control}
              placeholder="e.g. Customer Support Bot"
              value={draft.name}
              onChange={({ target }) => onDraft({ ...draft, name: target.value })}
            />
          )}
        </Field>
        <Field
          label={
            <>
              Description <span className="font-normal text-faint">(optional)</span>
            </>
          }
        >
          {(control) => (
            <Textarea
              {...control}
              rows={3}
              placeholder="What does this automation do?"
              value={draft.description}
              onChange={({ target }) => onDraft({ ...draft, description: target.value })}
            />
          )}
        </Field>
        {children}
      </Form>
      {error ? <ErrorNote className="mt-3" reason={error} /> : null}
    </Modal>
  );
}
