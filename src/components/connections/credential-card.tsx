'use client';

import { Check, MousePointerClick, RefreshCw, X } from 'lucide-react';
import { useState } from 'react';
import { connectionName } from '@/common/connections/toolkits.pure';
import type { ConnectedAccount } from '@/common/records/connection';
import { readTime } from '@/common/text/relative-time.pure';
import { Button } from '@/src/components/kit';
import { AccountCard } from './account-card';
import { ConnectionActionsDialog } from './connection-actions-dialog';
import { connectionStatusWord } from './connections.pure';

/**
 * Built once and shared by all cards. The language is fixed, but the time zone is that of the
 * machine that renders.
 */
const TIME = new Intl.DateTimeFormat('en-US', {
  month: 'short',
  day: 'numeric',
  year: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
});
/** Other companies tell it, so it may be anything. */
const timeOf = (value: string | null) => {
  // `Intl.DateTimeFormat` throws a RangeError on NaN, so an unreadable time has to become a dash
  // before it gets there.
  const time = readTime(value);
  return Number.isNaN(time) ? '—' : TIME.format(time);
};

/** One connected account: whether it can be used, and what to do when it can't. */
export function CredentialCard({
  connection,
  onRemove,
  onReauthorize,
  projectId,
}: {
  connection: ConnectedAccount;
  /**
   * Gets the id alone, while `onReauthorize` gets the whole account. The card changes nothing
   * itself; both steps belong to the caller.
   */
  onRemove: (connectionId: string) => void;
  onReauthorize: (connection: ConnectedAccount) => void;
  projectId: string;
}) {
  // Set to true only by "See Actions", which is there only while the account is enabled; the
  // dialog itself reports when it closes.
  const [open, setOpen] = useState(false);
  const { toolkit: slug } = connection;
  const title = connectionName(slug);
  // Decides the badge alone. Any other status is shown as a warning, in the words of
  // `connectionStatusWord`.
  const active = connection.status === 'ACTIVE';
  // Decides the status line and the button. An account that is ACTIVE but disabled therefore has a
  // green "Active" badge above "Disabled", and offers to reauthorize instead of showing actions.
  const enabled = active && !connection.isDisabled;
  return (
    <AccountCard
      toolkit={{ slug }}
      title={title}
      badge={{
        tone: active ? 'success' : 'warning',
        label: (
          <>
            {active ? <Check /> : <X />}
            {active ? 'Active' : connectionStatusWord(connection.status)}
          </>
        ),
      }}
      removeLabel={`Remove ${title} credential`}
      onRemove={() => onRemove(connection.id)}
      actions={
        enabled ? (
          <Button size="sm" variant="outline" className="w-full" onClick={() => setOpen(true)}>
            <MousePointerClick aria-hidden="true" />
            See Actions
          </Button>
        ) : (
          <Button size="sm" className="w-full" onClick={() => onReauthorize(connection)}>
            <RefreshCw aria-hidden="true" />
            Reauthorize {title}
          </Button>
        )
      }
    >
      <p className="flex items-center gap-1.5">
        Status:
        {enabled ? (
          <Check aria-hidden="true" className="size-3.5 text-success" />
        ) : (
          <X aria-hidden="true" className="size-3.5 text-danger" />
        )}
        {enabled ? 'Enabled' : 'Disabled'}
      </p>
      <p className="text-faint text-xs">
        Created: {timeOf(connection.createdAt)}
        <br />
        Updated: {timeOf(connection.updatedAt)}
      </p>
      <ConnectionActionsDialog
        open={open}
        onOpenChange={setOpen}
        toolkitSlug={slug}
        displayName={title}
        projectId={projectId}
      />
    </AccountCard>
  );
}
