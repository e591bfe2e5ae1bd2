'use client';

import { CreditCard, ShieldAlert } from 'lucide-react';
import { to } from '@/common/daemon/routes';
import { SalesOverview } from '@/common/records/commerce';
import { plural } from '@/common/text/title-case.pure';
import { Card, EmptyState, ErrorNote, RefreshButton, Spinner } from '@/src/components/kit';
import { formatMoney } from '@/src/components/records/money.pure';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { currencyOf } from './commerce/commerce-records';

/** How the last 30 days went, as the cloud adds it up. */
export function BusinessAnalytics({ projectId }: { projectId: string }) {
  // The path is built just for a project id that isn't empty. The same reload serves the Refresh
  // button and the retry of the error note.
  const { data, error, loading, refreshing, awaitingApproval, reload } = useQuarnFetch(
    projectId && to('/projects/:projectId/analytics/business/overview', { projectId }),
    { reads: SalesOverview },
  );
  // The spinner, like the approval note below, takes the place of the page only while there is no
  // data. Figures that are already there stay on screen during a refresh.
  if (loading && !data) return <Spinner className="p-8" label="Loading analytics…" />;
  if (awaitingApproval && !data) {
    return (
      <p role="status" className="flex items-center gap-2 p-8 text-muted-foreground">
        <ShieldAlert aria-hidden="true" className="size-4 text-warning" />
        Approval requested to read analytics.
      </p>
    );
  }
  // Error and figures don't exclude each other: if both are there, the note stands above the
  // numbers.
  return (
    <section aria-label="Business analytics" className="space-y-4">
      <header className="flex items-center justify-between">
        <h2 className="font-semibold text-lg">Business analytics</h2>
        <RefreshButton refreshing={refreshing} onClick={reload}>
          Refresh
        </RefreshButton>
      </header>
      {error ? <ErrorNote reason={error.message} onRetry={reload} /> : null}
      {data ? <Figures {...data} /> : null}
    </section>
  );
}

/**
 * Takes the loaded overview as its props. Totals may be missing, which the optional chaining
 * covers, but top_products has to be an array. A product row is keyed by product_id, or by name
 * without one, and shows the name, or product_id if the name is empty.
 */
function Figures({ totals, top_products, currency }: SalesOverview) {
  // The amounts below all go through here, so they share the one currency of the overview. A
  // missing amount is passed on as it is and left to formatMoney.
  const money = (amount: number | null | undefined) => formatMoney(amount, currencyOf(currency));
  // A missing number reads as 0: without totals, the paid orders card shows 0 and "of 0 total".
  const count = (number: number | null | undefined) => String(number ?? 0);
  // Paid orders that the revenue leaves out because of their currency. With 3, the revenue card
  // mentions them and an empty product list names the currency it speaks of; with 0, the sub text
  // is empty and the list says just that there are no sales in range.
  const others = totals?.paid_in_other_currencies ?? 0;
  return (
    <>
      <div className="grid grid-cols-2 gap-3 lg:grid-cols-5">
        <StatCard
          label="Revenue (30d)"
          value={money(totals?.revenue)}
          sub={others > 0 ? `without ${plural(others, 'order')} in other currencies` : ''}
        />
        <StatCard
          label="Paid orders"
          value={count(totals?.paid_orders)}
          sub={`of ${count(totals?.total_orders)} total`}
        />
        <StatCard label="Avg order value" value={money(totals?.average_order_value)} />
        <StatCard label="New customers" value={count(totals?.new_customers)} />
        <StatCard label="Total customers" value={count(totals?.total_customers)} />
      </div>
      <Card className="p-4">
        <h3 className="mb-2 font-medium">Top products</h3>
        {top_products.length === 0 ? (
          <p className="py-4 text-muted-foreground">
            No product sales {others > 0 ? `in ${currencyOf(currency)} ` : ''}in range yet.
          </p>
        ) : (
          <ul className="divide-y">
            {top_products.map(({ product_id, name, units, revenue }) => (
              <li key={product_id ?? name} className="flex items-center gap-4 py-2 tabular-nums">
                <span title={name || product_id || ''} className="min-w-0 flex-1 truncate">
                  {name || product_id}
                </span>
                <span className="text-muted-foreground">{count(units)} sold</span>
                <span className="w-28 text-right font-medium">{money(revenue)}</span>
              </li>
            ))}
          </ul>
        )}
      </Card>
    </>
  );
}

/**
 * Expects a value that is already formatted as text. A sub that is left out or empty adds no
 * paragraph.
 */
function StatCard({ label, value, sub }: { label: string; value: string; sub?: string }) {
  return (
    <Card className="p-4">
      <p className="text-muted-foreground text-xs">{label}</p>
      <p className="mt-1 font-semibold text-xl tabular-nums">{value}</p>
      {sub ? <p className="mt-0.5 text-faint text-xs">{sub}</p> : null}
    </Card>
  );
}

/**
 * The hub renders this with a projectId like the other sections, but it takes no props and loads
 * nothing.
 */
export const PaymentsNotice = () => (
  <EmptyState icon={<CreditCard />} title="Payments — coming soon" className="max-w-md">
    Your payment will be embedded natively with your app on Brimlet and your business data, so your AI agent
    can use it to help you run your business.
  </EmptyState>
);
