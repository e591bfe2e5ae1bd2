'use client';

import { getOrganizationCredit } from '@/src/actions/usage';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { AiCallLogPanel } from './call-log-panel';
import { ExplorePanel } from './explore-panel';
import { UsageHistory } from './usage-history';
import { UsageStatsPanel } from './usage-stats-panel';
import { formatCredits } from './usage-words.pure';

/** What the organization's AI work has cost. */
export function CreditsUsagePage() {
  const { id, name } = useBrimletOrganizationStore();
  const { data: credit } = useCloudRead(id ? `usage/credit ${id}` : null, () => getOrganizationCredit(id), {
    about: { kind: 'usage' },
  });
  return (
    <div key={id} className="mx-auto w-full max-w-6xl space-y-5 px-8 pt-6 pb-16">
      <header className="flex items-end gap-6">
        <div className="min-w-0 flex-1">
          <h1 className="font-semibold text-xl">Credits &amp; Usage</h1>
          <p className="mt-1 text-muted-foreground">What the AI work of {name} has cost.</p>
        </div>
        {credit ? (
          <p className="text-right">
            <span className="block font-semibold text-xl tabular-nums">
              {formatCredits(credit.available_credit)}
            </span>
            <span className="text-muted-foreground text-xs">credits left</span>
          </p>
        ) : null}
      </header>
      <UsageStatsPanel organizationId={id} />
      <ExplorePanel organizationId={id} />
      <AiCallLogPanel organizationId={id} />
      <UsageHistory organizationId={id} />
    </div>
  );
}
