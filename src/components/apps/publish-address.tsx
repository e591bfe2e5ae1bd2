'use client';

import { Check, Link2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { isFailedStatus, isReadyStatus } from '@/common/apps/deploy-status.pure';
import type { ShipEnvironment } from '@/common/apps/ship-status';
import { to } from '@/common/daemon/routes';
import { AppAddresses, GivenAddress } from '@/common/records/deployment';
import { useIsAsked } from '@/src/components/approvals/approval-center';
import { Button, CopyButton, Form, Input, SegmentedChoice, StatusPill, useBusy } from '@/src/components/kit';
import { useDeployments } from '@/src/quarn-client/use-publishing';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { NoticeLine, refusalNotice, useNotice, WAITING } from './notice-line';
import { AddressLink } from './ship-ladder';

/**
 * `as const` keeps the values as literals, so a choice can be stored as a `ShipEnvironment` and
 * not just any string.
 */
const ENVIRONMENTS = [
  { value: 'preview', label: 'Preview' },
  { value: 'production', label: 'Production' },
] as const;

/** Gives the app a name of its own under Brimlet's domain. */
export function PublishAddress({ projectId, appId }: { projectId: string; appId: string }) {
  const call = useQuarnAction();
  const info = useQuarnFetch(to('/projects/:projectId/web-apps/:appId/web-info', { projectId, appId }), {
    reads: AppAddresses,
  });
  const { data } = useDeployments(projectId, appId);
  const [environment, setEnvironment] = useState<ShipEnvironment>('production');
  // Null means untouched, and the field shows the stored name. An empty string means the user has
  // cleared it, and it stays cleared.
  const [typed, setTyped] = useState<string | null>(null);
  const [notice, setNotice] = useNotice('Publishing');
  const isAsked = useIsAsked(projectId, 'publish.');
  // `??` passes over null and undefined but keeps an empty string. With "cake-shop" stored for
  // production, an untouched field shows "cake-shop" and a cleared one stays empty. Preview starts
  // out empty.
  const hostname = typed ?? (environment === 'production' ? info.data?.hostname : '') ?? '';
  const address = environment === 'production' ? info.data?.production_url : info.data?.preview_url;
  const own = data?.deployments.filter((row) => row.environment === environment) ?? [];
  // Looks through all deployments of this environment, not just the first, so a newer one that is
  // building or failed doesn't hide one that is ready.
  const online = own.find(({ status }) => isReadyStatus(status));
  // Counts as online until the deployments have loaded. The value also drives the effect below,
  // which clears the notice whenever it changes.
  const isOnline = !data || online !== undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was said of an address that waits is over once it opens
  useEffect(() => setNotice(null), [isOnline]);

  const [busy, publish] = useBusy(async () => {
    // A submit can arrive while an earlier one is still running or the field is blank; neither may
    // send a request.
    if (!hostname.trim() || busy) return;
    setNotice(null);
    const body = { environment, hostname: hostname.trim(), exactHostname: true };
    const reply = await call({
      reads: GivenAddress,
      path: to('/projects/:projectId/web-apps/:appId/deployments/publish', { projectId, appId }),
      method: 'POST',
      body,
    });
    if (reply.ok) {
      // Prefers the name the server gave over what was typed. `||` also passes over empty strings,
      // and the typed text is the last resort.
      const address = reply.data.full_hostname || reply.data.hostname || hostname;
      const [what, place] =
        environment === 'production' ? ['Production', 'live'] : ['Preview', 'on the test site'];
      // For production and "cake-shop.example" this says "Production is being published at
      // cake-shop.example." when something is online, else "cake-shop.example is kept for this
      // app. It opens there once it is live."
      const text = isOnline
        ? `${what} is being published at ${address}.`
        : `${address} is kept for this app. It opens there once it is ${place}.`;
      setNotice({ tone: 'success', text });
      // What was typed meanwhile isn't published yet.
      setTyped((now) => (now === typed ? null : now));
      // Fetches the stored name and address anew, since an untouched field and the link below it
      // are filled from there.
      info.reload();
    } else {
      const awaiting =
        'Approval requested — approve the production publish in the conversation, then publish again.';
      // A pending approval gets the first text in a warning tone; other refusals show the server's
      // message, or the last text if there is none. If the user has left by then, `useNotice`
      // raises a toast instead.
      setNotice(refusalNotice(reply, awaiting, 'Publish failed.'));
    }
  });

  return (
    <section>
      <h3 className="flex items-center gap-1.5 font-medium">
        <Link2 aria-hidden="true" className="size-4 text-muted-foreground" />
        Brimlet address
        {/* What visitors get stays while something newer is built, or has failed. */}
        {hostname && typed === null ? <PublishStateBadge status={(online ?? own[0])?.status} /> : null}
      </h3>
      <Form className="mt-2 flex max-w-xl gap-2" onSubmit={publish}>
        <SegmentedChoice
          label="Site"
          value={environment}
          onChange={(next) => {
            setEnvironment(next);
            // Drops the typed name, because it was meant for the other environment; the field
            // falls back to that of the new choice.
            setTyped(null);
          }}
          options={ENVIRONMENTS}
        />
        <Input
          aria-label="Address"
          placeholder="cake-shop"
          value={hostname}
          onChange={(event) => setTyped(event.target.value)}
        />
        <Button type="submit" size="sm" variant="outline" disabled={!hostname.trim()} loading={busy}>
          Publish
        </Button>
      </Form>
      {address ? (
        <p className="mt-2 flex items-center gap-1">
          <AddressLink url={address} />
          <CopyButton iconOnly label="Copy address" text={address} />
        </p>
      ) : null}
      <NoticeLine notice={busy && isAsked ? WAITING : notice} />
    </section>
  );
}

/** A deployment's own word, as one of three. */
function PublishStateBadge({ status }: { status?: string }) {
  // Ready is tested first, then failed. Any other status, such as that of a build still running,
  // reads "Not published" in the warning tone.
  if (isReadyStatus(status)) return <StatusPill tone="success" icon={Check} label="Live" />;
  const failed = isFailedStatus(status);
  return <StatusPill tone={failed ? 'danger' : 'warning'} label={failed ? 'Failed' : 'Not published'} />;
}
