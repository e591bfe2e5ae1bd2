'use client';

import { Sparkles } from 'lucide-react';
import { to } from '@/common/daemon/routes';
import { ProjectUsage } from '@/common/records/credit';
import { Card, EmptyState, ErrorNote, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';

/** The models that a project's agents can use without a subscription of their owner's, and what is left to pay them. */
export function AiGatewayPanel({ projectId }: { projectId: string }) {
  // Neither the loading nor the error of this read is looked at: until it answers, or if it fails,
  // the credit figures are left out while the models still appear.
  const usage = useQuarnFetch(to('/projects/:projectId/usage', { projectId }), { reads: ProjectUsage });
  const { data, error, loading, reload } = useQuarnFetch(
    to('/local-agents/:agent/models', { agent: 'brimlet_code' }),
  );
  // Null means unknown and hides both figures. Zero is a real amount and is displayed, which is
  // why the test further down compares with null instead of checking for a falsy value.
  const { used = null, available = null } = usage.data?.credits ?? {};
  const models = data?.models ?? [];
  // A Set keeps the order of first appearance: models in the groups A, B, A give the cards A, B,
  // with both A models in the first. Models without a group share a card titled “Models”.
  const groups = [...new Set(models.map(({ group }) => group))];
  // These two returns concern the models alone. They come before the empty state, since models is
  // also an empty array while nothing has been read, and “No models are offered now” would then be
  // untrue.
  if (loading) return <Spinner label="Reading the models…" />;
  if (error) return <ErrorNote reason={error.message} onRetry={reload} />;
  return (
    <div className="space-y-5">
      <p className="max-w-2xl text-muted-foreground text-sm">
        Brimlet Code and the agents in the cloud use these models, also without a subscription of yours. They
        are paid with your organization’s credits.
      </p>
      {available === null || used === null ? null : (
        <dl className="flex gap-8">
          {Object.entries({ 'Credits left': available, 'Used this month': used }).map(([name, amount]) => (
            <div key={name}>
              <dt className="text-faint text-xs">{name}</dt>
              <dd className="font-semibold text-xl tabular-nums">
                {amount.toLocaleString(undefined, { maximumFractionDigits: 2 })}
              </dd>
            </div>
          ))}
        </dl>
      )}
      {models.length === 0 ? (
        <EmptyState icon={<Sparkles />} title="No models are offered now">
          Agents go on with the subscriptions on this computer.
        </EmptyState>
      ) : (
        <div className="grid items-start gap-4 lg:grid-cols-2">
          {groups.map((group) => (
            <Card key={group ?? ''} className="p-4">
              <h3 className="mb-2 font-medium">{group ?? 'Models'}</h3>
              <ul className="divide-y text-sm">
                {models
                  .filter((model) => model.group === group)
                  .map(({ value, label, description }) => (
                    <li key={value} className="flex justify-between gap-4 py-1.5">
                      <span className="truncate" title={value}>
                        {label}
                      </span>
                      <span className="shrink-0 text-muted-foreground">{description}</span>
                    </li>
                  ))}
              </ul>
            </Card>
          ))}
        </div>
      )}
    </div>
  );
}
