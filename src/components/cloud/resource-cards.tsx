'use client';

import { Database, HardDrive, KeyRound, type LucideIcon, Users } from 'lucide-react';
import Link from 'next/link';
import type { ReactNode } from 'react';
import { to } from '@/common/daemon/routes';
import { Database as DatabaseRecord } from '@/common/records/database';
import { SignIn } from '@/common/records/end-user';
import { listOf } from '@/common/records/schema';
import { ProjectStorage } from '@/common/records/stored-object';
import { Card, ErrorNote, Mono, Spinner } from '@/src/components/kit';
import { type QuarnFetchState, useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** What all apps of a project share in the cloud, each in one small card to read. */

function ResourceCard<T>({
  icon: Icon,
  title,
  read: { data, error, loading, reload },
  isEmpty,
  children,
}: {
  icon: LucideIcon;
  title: string;
  /**
   * The complete fetch state, so the cards themselves need no handling of loading, errors or
   * retries.
   */
  read: QuarnFetchState<T>;
  /**
   * Tells when an answer that did arrive still holds nothing. Left out, only null counts as not
   * provisioned.
   */
  isEmpty?: (data: T) => boolean;
  /**
   * Called only with data that has arrived and isn't empty, so it needs no null checks.
   */
  children: (data: T) => ReactNode;
}) {
  // The order of the cases matters. The error is looked at before the data, because a failed check
  // with data null would otherwise read "Not provisioned.", which is a statement about the project
  // and not about the request.
  return (
    <Card className="p-4">
      <h3 className="flex items-center gap-2 font-medium">
        <Icon aria-hidden="true" className="size-4 text-muted-foreground" />
        {title}
      </h3>
      <div className="mt-2 text-muted-foreground text-sm">
        {loading ? (
          <Spinner label="Loading…" />
        ) : error ? (
          <ErrorNote compact reason={error.message || "Couldn't check this."} onRetry={reload} />
        ) : data === null || isEmpty?.(data) ? (
          'Not provisioned.'
        ) : (
          children(data)
        )}
      </div>
    </Card>
  );
}

/**
 * Takes rows of any type, so the database, storage and environment cards can share it.
 */
const isEmptyList = (rows: readonly unknown[]) => rows.length === 0;

/** A name, and what is to be said of it. */
function Row({ name, children }: { name: string; children?: ReactNode }) {
  return (
    <li className="flex min-w-0 items-baseline justify-between gap-4 py-0.5">
      <Mono className="truncate text-foreground">{name}</Mono>
      {children}
    </li>
  );
}

/**
 * The answer is a single record, not a list, so no isEmpty is given: sign-in that is switched off
 * reads "Disabled" and isn't passed off as missing. Providers are appended only if there are some,
 * which avoids a dangling dot.
 */
export function AuthCard({ projectId }: { projectId: string }) {
  const read = useQuarnFetch(projectId && to('/projects/:projectId/auth', { projectId }), { reads: SignIn });
  return (
    <ResourceCard icon={Users} title="Auth" read={read}>
      {({ enabled, providers }) => (
        <p>
          <span className={enabled ? 'text-success' : undefined}>{enabled ? 'Enabled' : 'Disabled'}</span>
          {providers.length > 0 ? ` · ${providers.join(', ')}` : null}
        </p>
      )}
    </ResourceCard>
  );
}

/**
 * Region and status are each optional in the text. Both give "region · status", one stands alone
 * without the dot, and with neither a dash is shown. The name is the React key, so it has to be
 * unique within the list.
 */
export function DatabaseCard({ projectId }: { projectId: string }) {
  const read = useQuarnFetch(projectId && to('/projects/:projectId/databases', { projectId }), {
    reads: listOf(DatabaseRecord),
  });
  return (
    <ResourceCard icon={Database} title="Database" read={read} isEmpty={isEmptyList}>
      {(databases) => (
        <ul>
          {databases.map(({ name, region, status }) => (
            <Row key={name} name={name}>
              <span className="shrink-0">{[region, status].filter(Boolean).join(' · ') || '—'}</span>
            </Row>
          ))}
        </ul>
      )}
    </ResourceCard>
  );
}

/**
 * Lists bucket names only; Row gets no children here and so shows nothing beside the name.
 */
export function StorageCard({ projectId }: { projectId: string }) {
  const read = useQuarnFetch(projectId && to('/projects/:projectId/storage', { projectId }), {
    reads: listOf(ProjectStorage),
  });
  return (
    <ResourceCard icon={HardDrive} title="Storage" read={read} isEmpty={isEmptyList}>
      {(buckets) => (
        <ul>
          {buckets.map(({ bucket }) => (
            <Row key={bucket} name={bucket} />
          ))}
        </ul>
      )}
    </ResourceCard>
  );
}

/**
 * Shows the variables of the main app by key and masked value and offers no way to change or
 * reveal them; for that it links to the editor.
 */
export function EnvCard({ projectId }: { projectId: string }) {
  // No `reads` schema is passed here, unlike in the other cards.
  const read = useQuarnFetch(projectId && to('/projects/:projectId/env', { projectId }));
  // The query of the editor link is built with URLSearchParams, so a project id with special
  // characters is escaped.
  return (
    <ResourceCard icon={KeyRound} title="Environment · main app" read={read} isEmpty={isEmptyList}>
      {(variables) => (
        <>
          <ul>
            {variables.map(({ key, masked }) => (
              <Row key={key} name={key}>
                <Mono className="max-w-1/2 truncate">{masked}</Mono>
              </Row>
            ))}
          </ul>
          <p className="mt-3 text-faint text-xs">
            Reveal is approval-gated and lives in the{' '}
            <Link
              href={`/quarn/dashboard?${new URLSearchParams({ project: projectId, panel: 'env' })}`}
              className="bm-focus rounded-sm text-link underline underline-offset-4"
            >
              Env editor
            </Link>
            .
          </p>
        </>
      )}
    </ResourceCard>
  );
}
