'use client';

import { Check, Pencil, Trash2 } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import type { ChatWebhookTrigger } from '@/common/records/automation';
import { messageOf } from '@/common/text/error-message.pure';
import {
  deleteAiAutomationTrigger,
  getAiAutomationTriggers,
  updateAiAutomationTrigger,
} from '@/src/actions/automations';
import { type ChatAppSecretField, chatAppOf } from '@/src/components/connections/chat-app-catalogue';
import { ConfirmDialog, CopyButton, Form, IconButton, useBusy, ValueInput } from '@/src/components/kit';
import { useUnsaved } from '@/src/quarn-client/unsaved';
import { ChatAppMark } from './chat-app-mark';
import { hasCredential, withCredential } from './chat-apps.pure';

/** One connected chat app: where it sends its messages, and which of its credentials are stored. */
export function WebhookTriggerCard({
  trigger,
  onChanged,
}: {
  trigger: ChatWebhookTrigger;
  onChanged: () => void;
}) {
  // An app type that the catalogue doesn't know leaves app undefined; the card then shows the
  // generic description and no credential rows, but can still be deleted.
  const app = chatAppOf(trigger.chat_webhook_config?.app_type);
  // Key of the credential being changed, or null. One value serves the whole card, so opening a
  // second row closes the first, and the text typed there goes with its input.
  const [editing, setEditing] = useState<string | null>(null);
  const [deleting, setDeleting] = useState(false);
  return (
    <section aria-label={trigger.name} className="rounded-lg border bg-surface">
      <header className="flex items-center gap-3 p-4">
        <ChatAppMark app={app} />
        <div className="min-w-0 flex-1">
          <h3 className="truncate font-medium text-sm">{trigger.name}</h3>
          <p className="text-muted-foreground text-xs">{app?.description ?? 'Messages from a chat app'}</p>
        </div>
        <IconButton
          size="xs"
          label={`Delete ${trigger.name}`}
          title="Delete"
          onClick={() => setDeleting(true)}
        >
          <Trash2 />
        </IconButton>
      </header>
      {trigger.webhook_url ? (
        <div className="mx-4 mb-3 flex items-center gap-1 rounded-md bg-muted py-1 pr-1 pl-2.5">
          <code className="min-w-0 flex-1 break-all font-mono text-xs">{trigger.webhook_url}</code>
          <CopyButton iconOnly label="Copy the webhook address" text={trigger.webhook_url} />
        </div>
      ) : null}
      <ul className="divide-y border-t">
        {app?.secretFields.map((field) => (
          <SecretRow
            key={field.key}
            field={field}
            trigger={trigger}
            editing={editing === field.key}
            onEdit={(on) => setEditing(on ? field.key : null)}
            onChanged={onChanged}
          />
        ))}
      </ul>
      {deleting ? (
        <ConfirmDialog
          title={`Delete “${trigger.name}”?`}
          description="Messages sent to its address won’t reach your agent any more. Its credentials and history are deleted too."
          action="Delete"
          onConfirm={async () => {
            // The list is refreshed after the delete has succeeded. A rejected delete skips
            // onChanged and passes on to ConfirmDialog, as nothing here catches it.
            await deleteAiAutomationTrigger(trigger.id);
            onChanged();
            return null;
          }}
          onClose={() => setDeleting(false)}
        />
      ) : null}
    </section>
  );
}

/**
 * Shows whether one credential is stored and swaps that text for an input while the card names
 * this row as the one being edited. The row keeps no state of its own: onEdit hands the switch to
 * the card, and onChanged asks the card's owner to read again.
 */
function SecretRow({
  field: { key, label, description },
  trigger,
  editing,
  onEdit,
  onChanged,
}: {
  field: ChatAppSecretField;
  trigger: ChatWebhookTrigger;
  editing: boolean;
  onEdit: (on: boolean) => void;
  onChanged: () => void;
}) {
  // Decides between the dots and “Not set”. The dots are a fixed sixteen, so they say nothing
  // about the length of the stored value.
  const stored = hasCredential(trigger, key);
  return (
    <li className="flex items-center gap-3 px-4 py-2.5">
      <div className="w-2/5 min-w-0">
        <p className="font-medium text-sm">{label}</p>
        <p className="text-faint text-xs">{description}</p>
      </div>
      {editing ? (
        <SecretInput
          label={label}
          onCancel={() => onEdit(false)}
          onSave={async (value) => {
            // The others go along masked: an outdated mask would be stored in place of a newer one.
            const now = await getAiAutomationTriggers(trigger.ai_automation_id);
            // Should the fresh answer no longer hold this trigger, the one from the props serves
            // as the base instead.
            const known = now.find(({ id }) => id === trigger.id) ?? trigger;
            // The update carries the whole config, not the one key, so the new value has to be
            // merged into what is there. A trigger without a config starts from an empty object.
            const chat_webhook_config = withCredential(known.chat_webhook_config ?? {}, key, value);
            // A failure here throws past the two calls below: the row stays open with the typed
            // text, and SecretInput reports the error.
            await updateAiAutomationTrigger(trigger.id, { chat_webhook_config });
            onEdit(false);
            onChanged();
          }}
        />
      ) : (
        <>
          <span className={stored ? 'min-w-0 flex-1 truncate text-sm' : 'flex-1 text-faint text-sm'}>
            {stored ? '•'.repeat(16) : 'Not set'}
          </span>
          <IconButton size="xs" label={`Change ${label}`} onClick={() => onEdit(true)}>
            <Pencil />
          </IconButton>
        </>
      )}
    </li>
  );
}

/**
 * Takes a new value for one credential. It starts empty instead of showing the stored value, and
 * its draft lives as long as the row is in editing, so Escape drops it without saving.
 */
function SecretInput({
  label,
  onSave,
  onCancel,
}: {
  label: string;
  /**
   * Must reject when saving fails, because the rejection is what leads to the message for the
   * user.
   */
  onSave: (value: string) => Promise<void>;
  onCancel: () => void;
}) {
  const [value, setValue] = useState('');
  // A draft counts as unsaved from its first character; clearing the input takes that back.
  useUnsaved('keys', value !== '');
  const [busy, save] = useBusy(async () => {
    try {
      // On success the parent closes the row from within onSave, so nothing needs resetting here.
      // On failure the value is left alone for another try.
      await onSave(value);
    } catch (failure) {
      console.error('Failed to save secret:', messageOf(failure));
      toast.error(`${label} couldn’t be saved. ${messageOf(failure)}`);
    }
  });
  // Submitting does nothing while the input is empty or a save is running, so a second Enter
  // during a slow save sends no second update.
  return (
    <Form className="flex flex-1 items-center gap-1" onSubmit={() => value && !busy && save()}>
      <ValueInput
        masked
        autoFocus
        aria-label={label}
        value={value}
        onChange={({ target }) => setValue(target.value)}
        onKeyDown={(event) => event.key === 'Escape' && onCancel()}
      />
      <IconButton type="submit" size="xs" label="Save" disabled={!value} loading={busy}>
        <Check />
      </IconButton>
    </Form>
  );
}
