'use client';

import { useId } from 'react';
import { toast } from 'sonner';
import { resolveAppIframeUrl } from '@/common/apps/app-types.pure';
import { to } from '@/common/daemon/routes';
import { type AppRecord, DeletedApp } from '@/common/records/app';
import { Domain } from '@/common/records/domain';
import { listOf, orNull } from '@/common/records/schema';
import { changedTexts, useChanges } from '@/src/components/common/use-changes';
import { forgetEdits } from '@/src/components/common/use-entered';
import {
  ConfirmDialog,
  ErrorNote,
  Field,
  Form,
  Input,
  Modal,
  Mono,
  PrimaryAction,
  QuietAction,
  Textarea,
  useTry,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { writtenDomain } from './domains.pure';

interface DialogProps {
  app: AppRecord;
  /** The app was changed, or is gone. */
  onChanged: () => void;
  onClose: () => void;
}

const pathOf = ({ id }: AppRecord) => to('/apps/:appId', { appId: id });

export function AppDetailsDialog({ app, onChanged, onClose }: DialogProps) {
  const call = useQuarnAction();
  const form = useId();
  const stored = { name: app.name, description: app.description ?? '' };
  const { shown, set } = useChanges(stored);
  const { name, description } = shown;

  const [saving, save, error] = useTry(`Details of ${app.name}`, async () => {
    if (!name.trim() || saving) return;
    const body = changedTexts(stored, shown);
    if (Object.keys(body).length === 0) return void onClose();
    const reply = await call({ path: pathOf(app), method: 'PATCH', body });
    if (!reply.ok) return reply.error.message || 'The app couldn’t be changed. Try again.';
    onChanged();
    onClose();
  });
  return (
    <Modal
      title="App details"
      about={app.id}
      description="What you call this app in Brimlet. Changing it does not change the app's address or its folder."
      busy={saving}
      onClose={onClose}
      footer={
        <>
          <QuietAction disabled={saving} onClick={onClose}>
            Cancel
          </QuietAction>
          <PrimaryAction type="submit" form={form} loading={saving} disabled={!name.trim()}>
            Save
          </PrimaryAction>
        </>
      }
    >
      <Form id={form} className="space-y-4" onSubmit={save}>
        <Field label="Name">
          {(control) => (
            <Input
              {...control}
              autoFocus
              placeholder="App name"
              maxLength={60}
              value={name}
              onChange={(event) => set({ name: event.target.value })}
            />
          )}
        </Field>
        <Field
          label="Description"
          hint="Your agent reads this, so a sentence about what the app does is worth more than a label."
        >
          {(control) => (
            <Textarea
              {...control}
              rows={3}
              placeholder="What is this app for?"
              value={description}
              onChange={(event) => set({ description: event.target.value })}
            />
          )}
        </Field>
        {error ? <ErrorNote reason={error} /> : null}
      </Form>
    </Modal>
  );
}

/** Says what goes with the app, and what stays, before it is deleted. */
export function DeleteAppDialog({
  app,
  folder,
  onChanged,
  onClose,
}: DialogProps & {
  /** Where its code lies on this computer. */
  folder?: string | null;
}) {
  const call = useQuarnAction();
  const { id, projectId } = app;
  const { data: domains } = useQuarnFetch(
    projectId && to('/projects/:projectId/web-apps/:appId/domains', { projectId, appId: id }),
    { reads: listOf(Domain) },
  );
  const sites = [resolveAppIframeUrl(app, 'production'), resolveAppIframeUrl(app)];
  const addresses = [...sites, ...(domains ?? []).map(writtenDomain)].flatMap((address) =>
    address ? [address.replace(/^https?:\/\/|\/$/gi, '')] : [],
  );
  const remove = async () => {
    // Once the app is gone, nothing could end what still runs of it here.
    await call({ path: '/dev-server', method: 'DELETE', query: { webAppId: app.id } });
    const reply = await call({ reads: orNull(DeletedApp), path: pathOf(app), method: 'DELETE' });
    if (!reply.ok) return reply.error.message || 'Failed to delete app';
    forgetEdits(id);
    const leaked = reply.data?.leaked ?? [];
    if (leaked.length > 0) {
      const message = `App deleted, but ${leaked.join(' and ')} could not be removed — clean up by hand.`;
      toast.warning(message, { duration: 10_000 });
    } else toast.success('App, repository and hosting deleted');
    onChanged();
    return null;
  };
  return (
    <ConfirmDialog
      title={`Delete ${app.name}?`}
      description="This cannot be undone."
      action="Delete"
      onConfirm={remove}
      onClose={onClose}
    >
      <h3 className="font-medium">Goes with it</h3>
      <ul className="list-disc space-y-0.5 pl-4 text-muted-foreground">
        <li>Its repository in the cloud, with every version of its code</li>
        {addresses.length > 0 ? (
          <li>
            What is online at{' '}
            <span className="break-words text-foreground">{[...new Set(addresses)].join(', ')}</span>
          </li>
        ) : null}
        <li>Its keys and settings</li>
      </ul>
      <h3 className="mt-3 font-medium">Stays</h3>
      <ul className="list-disc space-y-0.5 pl-4 text-muted-foreground">
        {folder ? (
          <li>
            Its folder on this computer: <Mono className="break-all">{folder}</Mono>
          </li>
        ) : null}
        <li>The project’s database and files, which its apps share</li>
      </ul>
    </ConfirmDialog>
  );
}
