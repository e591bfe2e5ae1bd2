'use client';

import { Bot, type LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { to } from '@/common/daemon/routes';
import { DedicatedBackend } from '@/common/records/dedicated-backend';
import { Card, ErrorNote, RefreshButton, Spinner, Switch, useBusy } from '@/src/components/kit';
import { toldChange } from '@/src/components/records/cloud-calls';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { type QuarnFetchState, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/**
 * What only projects with an infrastructure of their own can have: a switch for it, and what is there. Agents make
 * these things; here they are looked at.
 */
export function DedicatedCapability<T>({
  projectId,
  capability,
  icon: Icon,
  title,
  label,
  description,
  listTitle,
  empty,
  list: { data, error, loading, reload },
  children,
}: {
  projectId: string;
  capability: 'functions' | 'storage';
  icon: LucideIcon;
  title: string;
  label: string;
  description: string;
  listTitle: string;
  empty: string;
  /**
   * Read by the caller, since the rows differ for each capability; this component only shows the
   * list and asks for it again.
   */
  list: QuarnFetchState<T[]>;
  /**
   * Called with at least one row. An empty or absent list is answered here, with the spinner, the
   * error or the `empty` text.
   */
  children: (rows: readonly T[]) => ReactNode;
}) {
  // An empty project id is handed on in place of a path, so that no route is built around a blank.
  const status = useQuarnFetch(projectId && to('/projects/:projectId/neon-backend/status', { projectId }), {
    reads: DedicatedBackend,
  });
  const heading = (
    <h3 className="flex items-center gap-2 font-medium">
      <Icon aria-hidden="true" className="size-4 text-muted-foreground" />
      {title}
    </h3>
  );
  // Changes the switch on the server. `busy` disables it meanwhile, so that a second click can't
  // send the opposite change while the first is still on its way.
  const [busy, toggle] = useBusy(async (enabled: boolean) => {
    const path = to('/projects/:projectId/neon-backend/toggle', { projectId });
    const { problem } = await toldChange(
      askDaemon({ path, method: 'PATCH', body: { capability, enabled } }),
      { done: `${title} ${enabled ? 'enabled' : 'disabled'}.`, failed: 'Failed to update.' },
    );
    // After a failed change nothing is read again. The switch stays where it was, as `checked`
    // follows the status that was read and not the click.
    if (problem) return;
    // Both are read again: the status moves the switch, and the list may differ once the
    // capability is on or off.
    status.reload();
    reload();
  });
  // Waits for the status to be read, so that a dedicated project isn't told at first that it is on
  // shared infrastructure. A failed read with no data lands here too and shows the error with a
  // retry, because nothing is known of the project then.
  if (!status.loading && !status.data?.dedicated)
    return (
      <Card className="p-4">
        {heading}
        {status.error && !status.data ? (
          <ErrorNote className="mt-3" reason={status.error.message} onRetry={status.reload} />
        ) : (
          <p className="mt-2 text-muted-foreground text-sm">
            Needs dedicated project infrastructure — this project is on shared infrastructure, which is
            unaffected either way.
          </p>
        )}
      </Card>
    );

  // Undefined until the status is there. The `isOn === true` below turns that into false, so the
  // switch has a definite position from its first render.
  const isOn =
    capability === 'functions'
      ? status.data?.neonBackendFunctionsEnabled
      : status.data?.neonBackendStorageEnabled;
  // In the list card the order of the cases matters. Rows that were read win over an error, so the
  // error shows only when there is no data at all; an empty list that was read gets the `empty`
  // text and a count of (0) in its title.
  return (
    <section aria-label={title} className="space-y-3">
      <Card className="p-4">
        <div className="flex items-center justify-between">
          {heading}
          <RefreshButton className="-my-1.5 -mr-2" refreshing={loading} onClick={reload} />
        </div>
        <div className="mt-2 flex items-center gap-4 text-sm">
          <div className="flex-1">
            <p>{label}</p>
            <p className="text-muted-foreground text-xs">{description}</p>
          </div>
          <Switch
            aria-label={label}
            checked={isOn === true}
            disabled={busy}
            onCheckedChange={(next) => void toggle(next)}
          />
        </div>
      </Card>
      <Card className="p-4">
        <h4 className="mb-2 font-medium text-sm">
          {listTitle}
          {data ? ` (${data.length})` : ''}
        </h4>
        {loading ? (
          <Spinner label="Loading…" />
        ) : data?.length ? (
          children(data)
        ) : error && !data ? (
          <ErrorNote reason={error.message} onRetry={reload} />
        ) : (
          <p className="text-muted-foreground text-sm">{empty}</p>
        )}
      </Card>
    </section>
  );
}

/**
 * The words are fixed and no rights are looked up here, so whoever places the badge must know that
 * they hold for that page.
 */
export function AgentAccessBadge() {
  return (
    <p className="flex items-center gap-2 rounded-md border bg-surface px-3 py-2 text-muted-foreground text-sm">
      <Bot aria-hidden="true" className="size-4 shrink-0" />
      Your AI agent has scoped access here — it can read and build, but can never delete this project or its
      database.
    </p>
  );
}
