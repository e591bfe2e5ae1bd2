'use client';

import { Check, Clock, ExternalLink, Plug, RefreshCw, Zap } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { isConnectedStatus } from '@/common/connections/toolkits.pure';
import { to } from '@/common/daemon/routes';
import {
  type Connection,
  ConnectionList,
  StartedConnection,
  type Toolkit,
} from '@/common/records/connection';
import { shortDate } from '@/common/text/relative-time.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  Button,
  ConfirmDialog,
  EmptyState,
  ErrorNote,
  Skeleton,
  Spinner,
  useBusyWith,
  useIsHere,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AccountCard, CARD_GRID } from './account-card';
import { AppPicker, useToolkits } from './app-picker';
import { ConnectionActionsDialog } from './connection-actions-dialog';
import {
  accountsRefreshMs,
  connectedApps,
  connectionStatusWord,
  isWaiting,
  slugOf,
} from './connections.pure';
import { followSignIn } from './follow-sign-in';

/**
 * The tone also decides the form: `error` becomes an error note, `success` gets a check mark, and
 * `info` a spinner, as it stands for a sign-in still under way.
 */
interface Notice {
  tone: 'error' | 'info' | 'success';
  text: string;
}

type NamedToolkit = Toolkit & { name: string };

/** The project's accounts at other companies, which its apps and agents work with. */
export function CloudConnectionsPanel({ projectId }: { projectId: string }) {
  // Connecting runs through several steps: the server starts it and returns a link, the browser
  // opens that, and `followSignIn` waits for the outcome. Meanwhile the panel stays usable, so a
  // second sign-in can begin before the first has ended.
  const call = useQuarnAction();
  const { data, error, loading, reload } = useQuarnFetch(
    to('/projects/:projectId/integrations', { projectId }),
    {
      reads: ConnectionList,
      refreshMs: accountsRefreshMs,
    },
  );
  // Connections carry only a slug, and `find` turns it into a toolkit with a name, even before the
  // list of apps has been read.
  const { find } = useToolkits(projectId);
  const connections = data ?? [];
  /** The slug of the toolkit that is being connected. */
  const [busy, during] = useBusyWith();
  const [notice, setNotice] = useState<Notice | null>(null);
  const isHere = useIsHere();
  // Is called after waiting, when the user may have left the panel. A notice set then would be
  // seen by nobody, so the failure goes to a toast that carries the app's name as its title.
  const refuse = (name: string, text: string) => {
    if (isHere()) setNotice({ tone: 'error', text });
    else toast.error(name, { description: text });
  };
  // Keeps the link of the running sign-in for “Open it again”, in case the browser page was closed
  // or never came up.
  const [pending, setPending] = useState<{ connectionId: string; oauthUrl: string } | null>(null);
  /** The sign-in begun last: how an earlier one ends is seen on its card. */
  const last = useRef<string | null>(null);
  // What is said stands above a list in which one may be far down.
  const top = useRef<HTMLDivElement>(null);
  // Runs for each new notice object, so the same text said twice scrolls up twice. Clearing the
  // notice doesn't move the page.
  useEffect(() => {
    if (notice) void top.current?.scrollIntoView({ block: 'start' });
  }, [notice]);
  const [removing, setRemoving] = useState<Connection | null>(null);
  const [shown, setShown] = useState<NamedToolkit | null>(null);

  /** `renews` is the account that the new one takes the place of, once it can be used. */
  const connect = async ({ slug, name }: NamedToolkit, renews?: string) => {
    setNotice(null);
    const body = { toolkit: slug };
    const path = to('/projects/:projectId/integrations/connect', { projectId });
    // Only this request counts as busy. The wait for the sign-in further down lies outside, so the
    // picker isn't locked while the user is in the browser.
    const reply = await during(slug, call({ path, method: 'POST', body, reads: StartedConnection }));
    if (!reply.ok) {
      return refuse(name, reply.error.message || `Could not connect ${name}.`);
    }
    // Stands before the check for the link, so the list is read again even when the start brought
    // none.
    reload();
    const { id: connectionId, redirectUrl: oauthUrl } = reply.data;
    if (!oauthUrl) {
      return refuse(
        name,
        `Could not start the ${name} sign-in — no link came back from the provider. Try again, and if it keeps happening the app may not be set up on this Brimlet yet.`,
      );
    }
    openExternalUrl(oauthUrl);
    // A ref and not state, because this function goes on after a long wait and would otherwise see
    // the value from the render it began in.
    last.current = connectionId;
    setPending({ connectionId, oauthUrl });
    setNotice({
      tone: 'info',
      text: `Finish signing in to ${name} in the browser. Brimlet Code will detect when it is ready.`,
    });
    // Earlier attempts at the same app that were never finished. `connections` is the list from
    // the render of the click, so the account just begun isn't among them despite the `reload`
    // above.
    const leftOver = connections.filter((one) => slugOf(one) === slug.toLowerCase() && isWaiting(one.status));
    // With an unfinished attempt c1 and a reconnect of c2 this is ['c1', 'c2']; a first connection
    // gives an empty list.
    const replaces = [...leftOver.map(({ id }) => id), ...(renews ? [renews] : [])];
    const end = await followSignIn(connectionId, { replaces });
    // Comes before the comparison below, so the card of an overtaken sign-in is brought up to date
    // too.
    reload();
    // If Slack was begun and then Discord, the end of Slack stops here. Otherwise it would remove
    // Discord's link and overwrite its notice.
    if (last.current !== connectionId) return;
    setPending(null);
    // Any end other than connected or refused just takes the waiting notice away, since neither
    // success nor failure can be claimed.
    if (end === 'connected') setNotice({ tone: 'success', text: `${name} is connected.` });
    else if (end === 'refused')
      refuse(name, `${name} wasn’t connected: the sign-in was refused or broken off.`);
    else setNotice(null);
  };
  // Follows the contract of the confirm dialog: a text says why it failed, null that it is done.
  const remove = async ({ id, ...connection }: Connection) => {
    setNotice(null);
    const path = to('/projects/:projectId/integrations/:connectionId', { projectId, connectionId: id });
    const reply = await call({ path, method: 'DELETE' });
    if (!reply.ok) return reply.error.message || 'Could not remove this connection.';
    setNotice({ tone: 'success', text: `${find(slugOf(connection)).name} was disconnected.` });
    reload();
    return null;
  };

  // The status element stays in place even when empty, because screen readers announce changes
  // inside a live region more reliably than one that has just been added. Below it, a read error
  // replaces the cards only if there is no earlier data.
  return (
    <div ref={top} className="space-y-6">
      {notice?.tone === 'error' ? <ErrorNote reason={notice.text} /> : null}
      <div role="status" className="empty:hidden">
        {notice && notice.tone !== 'error' ? (
          <p className="flex items-center gap-2.5 rounded-md border bg-surface px-3 py-2 text-sm">
            {notice.tone === 'success' ? (
              <Check aria-hidden="true" className="size-4 shrink-0 text-success" />
            ) : (
              <Spinner />
            )}
            <span className="min-w-0 flex-1">{notice.text}</span>
            {notice.tone === 'info' && pending ? (
              <Button size="xs" variant="ghost" onClick={() => openExternalUrl(pending.oauthUrl)}>
                <ExternalLink aria-hidden="true" />
                Open it again
              </Button>
            ) : null}
          </p>
        ) : null}
      </div>
      {loading ? (
        <div className={CARD_GRID}>
          <Skeleton className="h-36" />
          <Skeleton className="h-36" />
        </div>
      ) : error && !data ? (
        <ErrorNote reason={error.message || 'The connected apps couldn’t be read.'} onRetry={reload} />
      ) : connections.length === 0 ? (
        <EmptyState icon={<Plug />} title="No apps connected yet" className="py-6">
          Connect one below, and your agents can work in it.
        </EmptyState>
      ) : (
        <div className={CARD_GRID}>
          {connections.map((connection) => {
            // This slug has the spelling that `connect` hands to `during`, so comparing it with
            // `busy` works without changing case. Two accounts of one app both show as connecting.
            const toolkit = find(slugOf(connection));
            return (
              <ConnectionCard
                key={connection.id}
                connection={connection}
                toolkit={toolkit}
                connecting={busy === toolkit.slug}
                onShowActions={() => setShown(toolkit)}
                onReconnect={() => connect(toolkit, connection.id)}
                onRemove={() => setRemoving(connection)}
              />
            );
          })}
        </div>
      )}
      <section aria-label="Connect an app">
        <h2 className="mb-2 font-medium text-faint text-xs">Connect an app</h2>
        <AppPicker
          projectId={projectId}
          busy={busy}
          connected={connectedApps(connections).map(({ slug }) => slug)}
          onPick={(toolkit) => connect(toolkit)}
        />
      </section>
      {removing ? (
        <ConfirmDialog
          title={`Remove ${find(slugOf(removing)).name}?`}
          description="Your apps and agents can’t use this account any more. You can connect it again."
          action="Remove"
          onConfirm={() => remove(removing)}
          onClose={() => setRemoving(null)}
        />
      ) : null}
      {shown ? (
        <ConnectionActionsDialog
          open
          onOpenChange={() => setShown(null)}
          toolkitSlug={shown.slug}
          displayName={shown.name}
          projectId={projectId}
        />
      ) : null}
    </div>
  );
}

/**
 * Tells three cases apart: usable, waiting for the sign-in, and everything else, which is shown as
 * danger with a word for its status. `as const` keeps the tones as literals, which the badge's
 * type asks for.
 */
function badgeOf(status: Connection['status']) {
  if (isConnectedStatus(status)) return { tone: 'success', label: labelled(<Check />, 'Connected') } as const;
  const waits = isWaiting(status);
  return {
    tone: waits ? 'warning' : 'danger',
    label: labelled(<Clock />, waits ? 'Waiting for sign in' : connectionStatusWord(status)),
  } as const;
}

/**
 * A constant, unlike the hoisted functions around it. `badgeOf` can still use it from above, as it
 * runs only on rendering, when the module has been evaluated.
 */
const labelled = (icon: ReactNode, text: string) => (
  <>
    {icon}
    {text}
  </>
);

function ConnectionCard({
  connection,
  toolkit,
  connecting,
  onShowActions,
  onReconnect,
  onRemove,
}: {
  connection: Connection;
  toolkit: NamedToolkit;
  connecting: boolean;
  onShowActions: () => void;
  onReconnect: () => void;
  onRemove: () => void;
}) {
  // Shows the best name there is: display name, then user reference, then “Project connection”,
  // with empty texts skipped. Without a connection date the second line gives the scope instead,
  // or “project” if that is missing too.
  const { status, account_display_name, reference_user_id, connected_at, scope } = connection;
  return (
    <AccountCard
      toolkit={toolkit}
      title={toolkit.name}
      badge={badgeOf(status)}
      removeLabel={`Remove ${toolkit.name} connection`}
      removeHint="Remove connection"
      onRemove={onRemove}
      actions={
        <>
          <Button size="sm" variant="outline" onClick={onShowActions}>
            <Zap aria-hidden="true" />
            See actions
          </Button>
          <Button
            size="sm"
            variant="ghost"
            onClick={onReconnect}
            loading={connecting}
            icon={<RefreshCw aria-hidden="true" />}
          >
            Reconnect
          </Button>
        </>
      }
    >
      <p className="truncate">{account_display_name || reference_user_id || 'Project connection'}</p>
      <p className="text-faint text-xs">
        {connected_at ? `Connected ${shortDate(connected_at)}` : `Scope: ${scope || 'project'}`}
      </p>
    </AccountCard>
  );
}
