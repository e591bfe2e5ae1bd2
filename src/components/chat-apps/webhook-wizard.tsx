'use client';

import { useState } from 'react';
import { createAiAutomationTrigger, getAiAutomationTriggers } from '@/src/actions/automations';
import { createNamed } from '@/src/actions/sent-once';
import { CHAT_APPS, type ChatAppDefinition } from '@/src/components/connections/chat-app-catalogue';
import { Button, ErrorNote, Field, Form, Modal, useTry, ValueInput } from '@/src/components/kit';
import { ChatAppMark } from './chat-app-mark';
import { isChatAppComplete, newConfig } from './chat-apps.pure';

/** Connects a chat app to an automation: which one, then its credentials. */
export function AddWebhookDialog({
  automationId,
  onClose,
  onCreated,
}: {
  automationId: string;
  onClose: () => void;
  onCreated: () => void;
}) {
  // Null shows the choice of apps, an app shows its form. Back sets it to null again without
  // touching the typed values; they are cleared when an app is picked next.
  const [app, setApp] = useState<ChatAppDefinition | null>(null);
  // Typed credentials by field key. A field not yet touched has no entry and is displayed as an
  // empty string, which keeps its input controlled from the start.
  const [values, setValues] = useState<Record<string, string>>({});
  // The callback reads ready, which is declared further down. That works because it runs on
  // submit, after the render has set the constant; calling it during the render would throw.
  const [busy, create, error] = useTry('New webhook', async () => {
    // The form can be submitted without the footer button, so the condition that disables the
    // button is tested here too. It also tells the compiler that app isn't null below.
    if (!app || !ready) return;
    const trigger = {
      ai_automation_id: automationId,
      name: `${app.name} Webhook`,
      trigger_type: 'chat_webhook',
      chat_webhook_config: newConfig(app, values),
    };
    // Receives the new trigger, the call that creates it and a way to read the triggers of the
    // same automation. If it throws, the two calls below are skipped: the dialog stays open with
    // the typed values, and the error appears under the setup steps.
    await createNamed(trigger, createAiAutomationTrigger, () => getAiAutomationTriggers(automationId));
    // The owner hears of the new trigger before the dialog closes, and neither happens for an
    // attempt that failed.
    onCreated();
    onClose();
  });
  // Includes busy, so a submit during a running creation is ignored instead of making a second
  // trigger. The same value enables the button and guards the callback.
  const ready = app !== null && !busy && isChatAppComplete(app, values);

  // The submit button sits in the footer, outside the form element, and reaches it through the id
  // “chat-app-secrets”. The button's form attribute and the form's id have to stay equal, or the
  // button submits nothing.
  return (
    <Modal
      title={app ? `Configure ${app.name}` : 'Add Webhook'}
      about={automationId}
      description={
        app ? `Enter the required credentials for ${app.name}` : 'Select a chat app to receive messages from'
      }
      busy={busy}
      onClose={onClose}
      footer={
        <>
          {app ? (
            <Button
              size="sm"
              variant="ghost"
              className="mr-auto"
              disabled={busy}
              onClick={() => setApp(null)}
            >
              Back
            </Button>
          ) : null}
          <Button size="sm" variant="ghost" disabled={busy} onClick={onClose}>
            Cancel
          </Button>
          {app ? (
            <Button size="sm" type="submit" form="chat-app-secrets" disabled={!ready} loading={busy}>
              Create Trigger
            </Button>
          ) : null}
        </>
      }
    >
      {app ? (
        <Form id="chat-app-secrets" className="space-y-4" onSubmit={create}>
          {app.secretFields.map(({ key, label, required, placeholder, description }, index) => (
            <Field key={key} hint={description} label={label} required={required}>
              {(control) => (
                <ValueInput
                  {...control}
                  masked
                  autoFocus={index === 0}
                  placeholder={placeholder}
                  value={values[key] ?? ''}
                  onChange={({ target }) => setValues({ ...values, [key]: target.value })}
                />
              )}
            </Field>
          ))}
          {app.secretFields.length === 0 ? (
            <div className="text-center text-sm">
              <p className="font-medium">No secrets required</p>
              <p className="text-muted-foreground">
                This app will be configured after the trigger is created.
              </p>
            </div>
          ) : null}
          <section className="rounded-lg bg-muted px-4 py-3">
            <h3 className="mb-1.5 font-medium text-sm">Setup Steps</h3>
            <ol className="list-decimal space-y-1 pl-4 text-muted-foreground text-sm">
              {app.setupInstructions.map((step) => (
                <li key={step}>{step}</li>
              ))}
            </ol>
          </section>
          {error ? <ErrorNote reason={error} /> : null}
        </Form>
      ) : (
        <div className="grid grid-cols-2 gap-2">
          {CHAT_APPS.map((one) => (
            <button
              key={one.slug}
              type="button"
              onClick={() => {
                setApp(one);
                // Credentials are kept by field key, and two apps may use the same key. Without
                // this, a value typed for one app could turn up in the form of the next. Picking
                // the same app again after Back also starts empty.
                setValues({});
              }}
              className="bm-focus flex items-center gap-3 rounded-lg border bg-surface p-3 text-left transition-colors hover:border-input hover:bg-accent"
            >
              <ChatAppMark app={one} />
              <span className="min-w-0">
                <span className="block font-medium text-sm">{one.name}</span>
                <span className="block text-muted-foreground text-xs">{one.description}</span>
              </span>
            </button>
          ))}
        </div>
      )}
    </Modal>
  );
}
