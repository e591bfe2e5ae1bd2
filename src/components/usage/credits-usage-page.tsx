'use client';

import { getOrganizationCredit } from '@/src/actions/usage';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { PageHeading } from '@/src/components/kit';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { AiCallLogPanel } from './call-log-panel';
import { ExplorePanel } from './explore-panel';
import { UsageHistory } from './usage-history';
import { UsageStatsPanel } from './usage-stats-panel';
import { formatCredits } from './usage-words.pure';

/** What the organization's AI work has cost. */
export function CreditsUsagePage() {
  // The chosen organization drives the page: its id goes into the credit read's key and to each
  // panel below, and its name into the heading.
  const { id, name } = useBrimletOrganizationStore();
  // The id is part of the key, so a balance read for one organization isn't filed under another.
  // Without an id the key is null, and the heading leaves the balance out while there is no
  // credit.
  const { data: credit } = useCloudRead(id ? `usage/credit ${id}` : null, () => getOrganizationCredit(id), {
    about: { kind: 'usage' },
  });
  // Keying the page by id remounts what is below when the organization changes, so no period,
  // history page or open charge carries over from the one before.
  return (
    <div key={id} className="mx-auto w-full max-w-6xl space-y-5 px-8 pb-16">
      <PageHeading
        title="Credits & Usage"
        description={`What ${name} has spent on AI from Brimlet. Your own agents, such as Claude Code, run on your subscriptions and don’t use credits.`}
      >
        {credit ? (
          <p className="flex items-baseline gap-1.5">
            <span className="font-semibold text-xl tabular-nums">
              {formatCredits(credit.available_credit)}
            </span>
            <span className="text-muted-foreground text-xs">credits left</span>
          </p>
        ) : null}
      </PageHeading>
      <UsageStatsPanel organizationId={id}>
        <ExplorePanel organizationId={id} />
        <AiCallLogPanel organizationId={id} />
        <UsageHistory organizationId={id} />
      </UsageStatsPanel>
    </div>
  );
}
