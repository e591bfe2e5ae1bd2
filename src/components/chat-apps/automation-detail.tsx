'use client';

import { Plus, Webhook } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { AiAutomation } from '@/common/records/automation';
import { messageOf } from '@/common/text/error-message.pure';
import { updateAiAutomation } from '@/src/actions/automations';
import { useEntered } from '@/src/components/common/use-entered';
import {
  Button,
  EmptyState,
  ErrorNote,
  Form,
  Spinner,
  StatusPill,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
  Textarea,
  useFailure,
} from '@/src/components/kit';
import { EditAutomationDialog } from './automation-dialog';
import { TriggerHistory } from './trigger-history';
import { useTriggers } from './use-triggers';
import { WebhookTriggerCard } from './webhook-trigger-card';
import { AddWebhookDialog } from './webhook-wizard';

/**
 * A missing, null or empty `url` falls back to the icon. The picture has an empty `alt` because
 * the automation's name stands beside it wherever it is used here.
 */
export const AutomationPicture = ({ url, icon: Icon }: { url?: string | null; icon: typeof Webhook }) => (
  <span className="grid size-9 shrink-0 place-items-center overflow-hidden rounded-lg bg-muted text-faint">
    {url ? (
      // biome-ignore lint/performance/noImgElement: pictures come from anywhere and are shown as they are
      <img src={url} alt="" className="size-full object-cover" />
    ) : (
      <Icon aria-hidden="true" className="size-4.5" />
    )}
  </span>
);

/**
 * Only `active` gets the success tone; whatever else the status says is shown as a warning, with
 * its own word as the label.
 */
export const AutomationStatus = ({ status }: { status: string }) => (
  <StatusPill tone={status === 'active' ? 'success' : 'warning'} label={status} />
);

/** One automation: its chat apps, what its agent is told, and what came of it. */
export function AutomationDetail({
  automation,
  onChanged,
}: {
  automation: AiAutomation;
  /**
   * Called after the automation or its instructions were saved, and handed to the webhook cards. A
   * new webhook calls the `reload` of the triggers instead.
   */
  onChanged: () => void;
}) {
  const { id, name, description, status, image_url } = automation;
  // Undefined `triggers` means not read yet, which differs from an empty list: the first shows
  // `unread`, the second the invitation to add a webhook.
  const { data: triggers, error, reload } = useTriggers(id);
  // What is open stays about its automation, also when another one is shown because that was deleted elsewhere.
  const [edited, edit] = useState<AiAutomation | null>(null);
  const [extended, extend] = useState<string | null>(null);
  // Used in two places that exclude each other: beside the introduction when there are webhooks,
  // inside the empty state when there are none. While the triggers are unread it is in neither.
  const add = (
    <Button size="sm" onClick={() => extend(id)}>
      <Plus aria-hidden="true" /> Add Webhook
    </Button>
  );
  // Stands in for the triggers in both tabs that need them. Both look at `triggers` first, so an
  // error doesn't hide a list that is still held.
  const unread = error ? (
    <ErrorNote reason={error.message} onRetry={reload} />
  ) : (
    <Spinner className="w-full justify-center py-10" />
  );
  // `Instructions` has the id as its key, so choosing another automation mounts it anew and no
  // saving state or error of the previous one carries over.
  return (
    <div className="mx-auto w-full max-w-3xl px-8 pt-8 pb-16">
      <header className="flex items-center gap-3">
        <AutomationPicture url={image_url} icon={Webhook} />
        <div className="min-w-0 flex-1">
          <div className="flex items-center gap-2">
            <h2 className="line-clamp-2 break-words font-semibold text-lg leading-tight">{name}</h2>
            <AutomationStatus status={status} />
          </div>
          {description ? <p className="text-muted-foreground text-sm">{description}</p> : null}
        </div>
        <Button variant="outline" size="sm" onClick={() => edit(automation)}>
          Edit
        </Button>
      </header>
      <Tabs defaultValue="triggers" className="mt-5">
        <TabsList>
          <TabsTrigger value="triggers">
            Triggers{triggers?.length ? <StatusPill label={triggers.length} /> : null}
          </TabsTrigger>
          <TabsTrigger value="instructions">Instructions</TabsTrigger>
          <TabsTrigger value="history">History</TabsTrigger>
        </TabsList>
        <TabsContent value="triggers" className="space-y-4 pt-5">
          <div className="flex items-start justify-between gap-4">
            <p className="text-muted-foreground text-sm">
              Webhook triggers receive messages from chat apps and forward them to your AI agent.
            </p>
            {triggers?.length ? add : null}
          </div>
          {!triggers ? (
            unread
          ) : triggers.length === 0 ? (
            <EmptyState icon={<Webhook />} title="No webhooks configured" action={add}>
              Add a webhook to receive messages from Telegram, Discord, LINE, or Slack
            </EmptyState>
          ) : (
            triggers.map((trigger) => (
              <WebhookTriggerCard key={trigger.id} trigger={trigger} onChanged={onChanged} />
            ))
          )}
        </TabsContent>
        <TabsContent value="instructions" className="pt-5">
          <Instructions key={id} automation={automation} onSaved={onChanged} />
        </TabsContent>
        <TabsContent value="history" className="pt-5">
          {triggers ? <TriggerHistory triggers={triggers} /> : unread}
        </TabsContent>
      </Tabs>
      {edited ? (
        <EditAutomationDialog automation={edited} onClose={() => edit(null)} onSaved={onChanged} />
      ) : null}
      {extended ? (
        <AddWebhookDialog automationId={extended} onClose={() => extend(null)} onCreated={reload} />
      ) : null}
    </div>
  );
}

/**
 * The counter below spells this number out as "5,000", so the two have to change together. The
 * browser applies `maxLength` to what is typed; a longer stored text still shows whole.
 */
const LONGEST = 5000;

/**
 * The field shows a draft if there is one, otherwise what is stored. Typing makes the draft,
 * saving sends it, and it is dropped once the stored text has caught up with it.
 */
function Instructions({ automation, onSaved }: { automation: AiAutomation; onSaved: () => void }) {
  const stored = automation.instructions_text ?? '';
  // Without changes of one's own those of others show, as soon as they are read.
  const [written, write] = useEntered<{ text: string } | null>(`instructions of ${automation.id}`, null);
  // The draft is an object so that an emptied field counts as one: `{ text: '' }` shows an empty
  // field, where null shows the stored text. With `||` instead of `??`, clearing the field would
  // bring the stored text back.
  const text = written?.text ?? stored;
  // False without a draft, since undefined never equals a string. That is what ends the effect
  // below after it has dropped the draft.
  const isSaved = written?.text === stored;
  // Runs after each render, so it notices both a stored text that has caught up and one's own
  // typing that has come back to it. Dropping the draft right after saving would show the old text
  // until the automation is read again.
  useEffect(() => {
    if (isSaved) write(null);
  });
  const [state, setState] = useState<'idle' | 'saving' | 'saved'>('idle');
  const [error, setError] = useFailure(automation.name);
  // "Saved" stays on the button for two seconds. The cleanup stops the timer when the state
  // changes earlier, as by saving again, or when the field goes away.
  useEffect(() => {
    if (state !== 'saved') return;
    const timer = setTimeout(() => setState('idle'), 2000);
    return () => clearTimeout(timer);
  }, [state]);
  const save = async () => {
    setState('saving');
    setError(null);
    try {
      // Sends the text shown, which is the stored one if nothing was typed.
      await updateAiAutomation(automation.id, { instructions_text: text });
      setState('saved');
      onSaved();
    } catch (failure) {
      console.error('Failed to save instructions:', messageOf(failure));
      setError(messageOf(failure));
      // The draft isn't touched by a failure, so the text stays in the field and can be sent
      // again.
      setState('idle');
    }
  };
  // The hint about unsaved text waits for `idle`: just after saving, `stored` still holds the old
  // text until the parent has read anew, and the hint would wrongly appear beside "Saved".
  return (
    <Form className="space-y-3" onSubmit={save}>
      <p className="text-muted-foreground text-sm">
        Instructions tell the AI agent how to handle incoming webhook messages. These apply to all triggers in
        this automation.
      </p>
      <Textarea
        aria-label="Instructions"
        maxLength={LONGEST}
        className="min-h-50"
        placeholder="e.g. When a message comes from Telegram, analyze the user's question and respond helpfully. If the user asks about pricing, refer them to our website..."
        value={text}
        onChange={({ target }) => write({ text: target.value })}
      />
      {error ? <ErrorNote reason={error} /> : null}
      <div className="flex items-center justify-between">
        <span className="text-faint text-xs">
          {text.length}/5,000 characters{text !== stored && state === 'idle' ? ' · Not saved yet' : null}
        </span>
        <Button size="sm" type="submit" loading={state === 'saving'}>
          {state === 'saved' ? 'Saved' : 'Save'}
        </Button>
      </div>
    </Form>
  );
}
