'use client';

import { Play, Webhook } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ApiCallRequest, ApiCallResult, ApiEnvironment } from '@/common/apps/api-calls';
import { to } from '@/common/daemon/routes';
import { defaultEnvironment, environmentOptions } from '@/src/components/apps/api-call.pure';
import { useDevServer } from '@/src/components/apps/running/use-dev-server';
import { LOOKS_AGAIN } from '@/src/components/apps/written-files';
import { useWindowState } from '@/src/components/common/use-entered';
import { Button, EmptyState, ErrorNote, Mono, Select, Spinner, useBusy } from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { CallList, type Chosen } from './call-list';
import { CallResult } from './call-result';
import { type FilledForm, OperationForm } from './operation-form';
import { SavedCall } from './saved-call';

/**
 * What the forms begin with until something has been filled in for this app.
 */
const EMPTY: FilledForm = { values: {}, typed: {}, bodies: {} };

/** A service has no screen. Here its owner asks it something and sees what comes back. */
export function ApiExplorer({
  projectId,
  appId,
  besidePreview = false,
}: {
  projectId: string;
  /**
   * Also part of the names under which the choice and the filled forms are kept, so two apps don't
   * share them.
   */
  appId: string;
  /** There it is started, and told why it doesn't run. */
  besidePreview?: boolean;
}) {
  const call = useQuarnAction();
  const dev = useDevServer(projectId, { id: appId, type: 'api' });
  // Brings the kept requests, the known addresses, the folder and the notes. The rest of the
  // screen waits for it.
  const saved = useQuarnFetch(to('/apps/:appId/api/requests', { appId }), LOOKS_AGAIN);
  // The local address comes last so that the dev server has the final say: its url while there is
  // one, else null.
  const urls = { ...saved.data?.environments, local: dev.server?.url ?? null };
  // Null until a place is picked or something is sent. Until then the place follows what is
  // available, so starting the service can move it from preview to local.
  const [wanted, setWanted] = useState<ApiEnvironment | null>(null);
  const environment = wanted ?? defaultEnvironment(urls);
  const base = urls[environment] ?? null;
  // There is no path until the addresses and the state of the dev server are known, because the
  // environment in the query depends on both. The query says "live" where the rest of the code
  // says "production".
  const catalog = useQuarnFetch(
    saved.data && !dev.loading && to('/projects/:projectId/api-catalog', { projectId }),
    { query: { appId, environment: environment === 'production' ? 'live' : environment } },
  );
  // What was last chosen, which may no longer be on offer; what is really on show is worked out in
  // shown.
  const [chosen, setChosen] = useWindowState<Chosen | null>(`call ${appId}`, null);
  const [filled, setFilled] = useWindowState(`calls ${appId}`, EMPTY);
  // The latest call alone. Its "to" is the environment and choice it was sent from, written as one
  // text, and the answer appears while that same text describes what is on show.
  const [sent, setSent] = useState<{ to: string; result: ApiCallResult | null } | null>(null);

  // A service that has just been started describes itself better than its files do.
  const { reload } = catalog;
  // biome-ignore lint/correctness/useExhaustiveDependencies: its start and its end are what to look again for
  useEffect(reload, [dev.server?.url, reload]);

  // The first service of the catalog is the one shown.
  const service = catalog.data?.services[0];
  const operations = service?.operations ?? [];
  const requests = saved.data?.requests ?? [];
  // A request kept by the team comes before the operations; null if there is neither.
  const first: Chosen | null = requests[0]
    ? { saved: requests[0].id }
    : operations[0]
      ? { operation: operations[0].id }
      : null;
  // Another place may not offer what was chosen.
  const isThere =
    operations.some(({ id }) => id === chosen?.operation) || requests.some(({ id }) => id === chosen?.saved);
  // While the catalog loads, the operations may be missing for a moment. The choice is held during
  // that time, or the screen would jump to the first entry and back.
  const shown = chosen && (isThere || catalog.loading) ? chosen : first;
  // shown carries one id, so at most one of operation and request is found.
  const operation = operations.find(({ id }) => id === shown?.operation);
  const request = requests.find(({ id }) => id === shown?.saved);

  // An answer may come when something else is on show.
  const place = JSON.stringify([environment, shown]);
  // The form says what to send; project and environment are added here, after the wish is spread,
  // so that these values hold.
  const [sending, send] = useBusy(async (wish: Omit<ApiCallRequest, 'projectId' | 'environment'>) => {
    // What was on show by itself stays so, even if the service ends over it.
    setWanted(environment);
    // Without a choice, shown is just the first entry and could change when the lists are
    // reloaded. Storing it pins it down.
    setChosen(shown);
    // A null result puts the spinner where the answer will be.
    setSent({ to: place, result: null });
    const path = to('/apps/:appId/api/call', { appId });
    const reply = await call({ path, method: 'POST', body: { ...wish, projectId, environment } });
    // place is still the one from the moment of sending. If the owner has moved on, the answer is
    // stored but stays hidden until that place and choice are on show again. A refusal is turned
    // into a result too, so it takes the same way to the screen.
    setSent({ to: place, result: reply.ok ? reply.data : unsent(wish.path, reply.error.message) });
  });

  // Stands after the hooks, which have to run in the same order at each render. A failed reload
  // with data already there doesn't replace the screen.
  if (!saved.data) {
    return saved.error ? (
      <ErrorNote reason={saved.error.message || 'This service couldn’t be read.'} onRetry={saved.reload} />
    ) : (
      <Spinner label="Looking at the service…" />
    );
  }
  const places = environmentOptions(urls);
  // Just the local service can be started from here, so a missing address elsewhere doesn't count
  // as stopped.
  const isStopped = environment === 'local' && !base;
  // Handed alike to the form of an operation and to a kept request, so both send and show their
  // answer in the same way.
  const sender = {
    sending,
    base,
    onSend: send,
    answer: sent?.to === place ? <CallResult result={sent.result} /> : null,
  };
  return (
    <div className="@container space-y-3">
      <div className="flex flex-wrap items-center gap-2">
        <Select
          aria-label="Where to send it"
          className="w-44"
          value={environment}
          onChange={(id) => setWanted(id as ApiEnvironment)}
          options={places.map(({ id, label, reason }) => ({
            value: id,
            label,
            hint: reason,
            // One can always come here to start it.
            disabled: reason !== null && id !== 'local',
          }))}
        />
        {base ? <Mono className="min-w-0 truncate text-muted-foreground text-xs">{base}</Mono> : null}
        {isStopped && saved.data.folder && !besidePreview ? (
          <Button
            size="sm"
            variant="outline"
            onClick={() => dev.start()}
            loading={dev.busy !== null}
            icon={<Play aria-hidden="true" />}
          >
            {dev.busy ? 'Starting…' : 'Run the service'}
          </Button>
        ) : null}
      </div>
      {dev.error && !besidePreview ? <ErrorNote className="whitespace-pre-wrap" reason={dev.error} /> : null}
      {saved.data.notes.map((note) => (
        <p key={note} className="text-sm text-warning">
          {note}
        </p>
      ))}
      {operation || request ? (
        <div className="grid items-start gap-4 @xl:grid-cols-[12rem_minmax(0,1fr)] @3xl:grid-cols-[15rem_minmax(0,1fr)]">
          <CallList
            operations={operations}
            requests={requests}
            chosen={shown}
            note={service?.note}
            onChoose={setChosen}
          />
          <div className="min-w-0">
            {operation ? (
              <OperationForm
                key={operation.id}
                operation={operation}
                environment={environment}
                filled={filled}
                {...sender}
                onFill={setFilled}
                envKeys={service?.credentials ?? {}}
              />
            ) : request ? (
              <SavedCall key={request.id} request={request} service={service} {...sender} />
            ) : null}
          </div>
        </div>
      ) : catalog.loading ? (
        <Spinner label="Reading what it offers…" />
      ) : (
        <EmptyState icon={<Webhook />} title="Nothing to call yet">
          {catalog.error?.message ?? service?.note ?? 'This app doesn’t say what it can be asked for.'}
        </EmptyState>
      )}
    </div>
  );
}

/** The daemon has refused to send it; that is said where an answer would be. */
const unsent = (url: string, error: string): ApiCallResult => ({
  ok: false,
  status: null,
  statusText: null,
  durationMs: 0,
  headers: {},
  body: '',
  truncated: false,
  url,
  error: error || 'The request could not be sent.',
});
