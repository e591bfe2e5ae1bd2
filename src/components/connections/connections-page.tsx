'use client';

import { Plug, Plus } from 'lucide-react';
import { useState } from 'react';
import { toast } from 'sonner';
import { connectionName } from '@/common/connections/toolkits.pure';
import type { ConnectedAccount } from '@/common/records/connection';
import { messageOf } from '@/common/text/error-message.pure';
import { deleteComposioConnectedAccount, getAllUserConnections } from '@/src/actions/composio';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { NoProject } from '@/src/components/common/no-project';
import { Button, ConfirmDialog, EmptyState, ErrorNote, PageHeading, Skeleton } from '@/src/components/kit';
import { useProjectStore } from '@/src/stores/project';
import { CARD_GRID } from './account-card';
import { ConnectAppDialog } from './connect-app-dialog';
import { accountsRefreshMs, accountsToShow, isWaiting, waitingIn } from './connections.pure';
import { CredentialCard } from './credential-card';

/** The accounts at other companies that the open project works with. */
export function ConnectionsPage() {
  const projectId = useProjectStore(({ id }) => id);
  if (!projectId) return <NoProject />;
  // The key makes a new component for each project. Without it, an open dialog or an account about
  // to be removed would carry over from the project before.
  return <Connections key={projectId} projectId={projectId} />;
}

/**
 * One read feeds both the cards and the apps the connect dialog is told are connected. Changes
 * aren't written into that list here; they are followed by a reload.
 */
function Connections({ projectId }: { projectId: string }) {
  const { data, error, loading, reload } = useCloudRead(
    `composio/connections?project=${projectId}`,
    () => getAllUserConnections(projectId),
    { about: { kind: 'connections', of: { projectId } }, refreshMs: accountsRefreshMs },
  );
  // Null is no dialog, an empty object lets one choose an app, and `toolkit` with `renews`
  // reconnects an account that exists.
  const [connecting, setConnecting] = useState<{ toolkit?: string; renews?: string } | null>(null);
  const [removing, setRemoving] = useState<ConnectedAccount | null>(null);
  // Used in two places that exclude each other: in the heading once there are accounts, and in the
  // empty state while there are none.
  const add = (
    <Button size="sm" onClick={() => setConnecting({})}>
      <Plus aria-hidden="true" />
      Connect an app
    </Button>
  );
  // Gives back null when the account is gone, or the reason as text when it isn't.
  const remove = async ({ id, toolkit }: ConnectedAccount) => {
    const left = data?.filter((account) => account.id !== id) ?? [];
    // Last means that no other account of the same app is left except waiting ones; `every` is
    // also true for an empty list. Removing one Gmail account beside a waiting one makes it the
    // last, while a second Gmail account that isn't waiting means it is not. Accounts of other
    // apps don't count.
    const isLast = left.every((account) => account.toolkit !== toolkit || isWaiting(account.status));
    try {
      // The chosen account goes first. If that fails, the waiting ones are left alone and the
      // reason is returned.
      await deleteComposioConnectedAccount({ connectionId: id });
      // What stood behind its card would take its place, as does what can’t be removed.
      const behind = isLast ? waitingIn(toolkit, left) : [];
      // Settled and not merely awaited together: the account itself is already gone, so a waiting
      // one that can't be deleted mustn't turn the removal into a failure.
      await Promise.allSettled(
        behind.map((connectionId) => deleteComposioConnectedAccount({ connectionId })),
      );
    } catch (failure) {
      // Returning here skips both the success message and the reload.
      return messageOf(failure) || 'Could not remove this connection.';
    }
    // `removing` is set here, because this function is called from the confirm dialog, which is
    // rendered only while there is an account to remove.
    toast.success(`${connectionName(removing!.toolkit)} was disconnected.`);
    reload();
    return null;
  };
  // The error stands above the rest and doesn't replace it, so accounts already read stay usable
  // after a failed reload. Where nothing was read, neither cards nor the empty state appear, as
  // "No apps connected yet" would claim too much.
  return (
    <div className="h-full overflow-y-auto">
      <div className="mx-auto w-full max-w-5xl px-8 pb-16">
        <PageHeading
          title="Connections"
          description="Accounts in other apps that the agents and automations of this project can work in."
        >
          {data?.length ? add : null}
        </PageHeading>
        <div className="mt-6">
          {error ? (
            <ErrorNote
              className="mb-4"
              reason={error.message || 'The connected apps couldn’t be read.'}
              onRetry={reload}
            />
          ) : null}
          {loading ? (
            <div className={CARD_GRID}>
              <Skeleton className="h-44" />
              <Skeleton className="h-44" />
            </div>
          ) : data?.length ? (
            <div className={CARD_GRID}>
              {accountsToShow(data).map((account) => (
                <CredentialCard
                  key={account.id}
                  projectId={projectId}
                  connection={account}
                  onRemove={() => setRemoving(account)}
                  onReauthorize={() => setConnecting({ toolkit: account.toolkit, renews: account.id })}
                />
              ))}
            </div>
          ) : data ? (
            <EmptyState icon={<Plug />} title="No apps connected yet" action={add}>
              Connect mail, calendars, documents or chat, and your agents can work there.
            </EmptyState>
          ) : null}
        </div>
      </div>
      {connecting ? (
        <ConnectAppDialog
          projectId={projectId}
          {...connecting}
          connected={data?.filter(({ status }) => status === 'ACTIVE').map(({ toolkit }) => toolkit)}
          onClose={() => {
            // Clearing this also forgets which app or account was meant, so the next opening
            // starts fresh.
            setConnecting(null);
            // Closing reloads even without a success, since a sign-in may have been started. One
            // still being followed calls onConnected later, which reloads once more.
            reload();
          }}
          onConnected={reload}
        />
      ) : null}
      {removing ? (
        <ConfirmDialog
          title={`Remove ${connectionName(removing.toolkit)}?`}
          description="The agents and automations of this project can’t use this account any more. You can connect it again."
          action="Remove"
          onConfirm={() => remove(removing)}
          onClose={() => setRemoving(null)}
        />
      ) : null}
    </div>
  );
}
