'use client';

import { Check, ExternalLink, TriangleAlert } from 'lucide-react';
import { useState } from 'react';
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import { OutsidePage } from '@/common/records/outside-page';
import {
  PaymentAccount,
  type PaymentEnvironment,
  type PaymentMode,
  PaymentModeChange,
  PaymentOverview,
} from '@/common/records/payments';
import { AnyRow, listOf, maybe } from '@/common/records/schema';
import { emailProblem } from '@/common/text/email-address.pure';
import { NoticeLine, refusalNotice, useNotice } from '@/src/components/apps/notice-line';
import { FilterDropdown } from '@/src/components/apps/published/filter-dropdown';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  Button,
  Card,
  cn,
  ErrorNote,
  Field,
  Form,
  Input,
  SegmentedChoice,
  Select,
  Spinner,
  useBusyWith,
} from '@/src/components/kit';
import { useQuarnAction, useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { PaymentResourceTable } from './payment-resource-table';
import { PAYMENT_COLUMNS, type PaymentResource } from './payment-rows.pure';

/**
 * Changes the first letter only and leaves an empty string empty.
 */
const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1);

/**
 * Shared by the buttons of each environment and the filter over the records, so both offer the
 * modes in the same order.
 */
const MODES = (['test', 'live'] as const).map((value) => ({ value, label: capital(value) }));

/** While the owner fills in what the payment service asks for, in a browser. */
const ONBOARDING_MS = 10_000;

/** The money that a project's apps take from their customers. */
export function PaymentsPanel({ projectId }: { projectId: string }) {
  const call = useQuarnAction();
  const [isOnboarding, setOnboarding] = useState(false);
  // Undefined until an onboarding page has been opened, then 10 seconds for both requests. Nothing
  // here sets isOnboarding back, so the refreshing lasts as long as the panel is mounted.
  const refreshMs = isOnboarding ? ONBOARDING_MS : undefined;
  const overview = useQuarnFetch(to('/projects/:projectId/payments/overview', { projectId }), {
    reads: PaymentOverview,
    refreshMs,
  });
  const account = useQuarnFetch(to('/projects/:projectId/payments/status', { projectId }), {
    reads: PaymentAccount,
    refreshMs,
  });
  // `busy` is the key of the running request or null: 'enable', 'onboard', or environment and mode
  // joined, such as 'production:live'. A control compares it with its own key to know whether the
  // spinner belongs to it, so keys given to `send` and keys compared in the markup must match.
  const [busy, during] = useBusyWith();
  const [notice, setNotice] = useNotice('Payments');
  // Overview and account are separate requests but are shown together, so they are refreshed
  // together; reloading one alone could pair new modes with an old account state.
  const reload = () => {
    overview.reload();
    account.reload();
  };

  // The common path of all three changes. It clears the last notice, runs the request under its
  // key and returns the reply only if it succeeded. On a refusal it has already put up the notice,
  // made from `awaiting` and `failed`, so callers just stop when they get null.
  const send = async <T,>(
    key: string,
    request: Promise<ApiFetchResult<T>>,
    awaiting: string,
    failed: string,
  ) => {
    setNotice(null);
    const reply = await during(key, request);
    if (reply.ok) return reply;
    setNotice(refusalNotice(reply, awaiting, failed));
    return null;
  };
  // The address is checked here before anything is sent, and a problem ends the attempt with an
  // error notice. After success both requests are reloaded, and once the account is found the form
  // gives way to the environment rows.
  const enable = async (email: string, country: string) => {
    const wrong = emailProblem(email);
    if (wrong) return setNotice({ tone: 'error', text: wrong });
    const done = await send(
      'enable',
      call({
        path: to('/projects/:projectId/payments/enable', { projectId }),
        method: 'POST',
        body: { email, country },
      }),
      'Approval requested — approve payment setup in the conversation, then enable it again.',
      'Could not enable payments.',
    );
    if (!done) return;
    const text = 'Test payments enabled. Complete Stripe onboarding before switching production to live.';
    setNotice({ tone: 'success', text });
    reload();
  };
  // The environment name comes from the keys of the overview's `environments` and is sent back
  // unchanged. It is also part of the busy key, so only the button that was pressed shows a
  // spinner.
  const switchMode = async (environment: string, mode: PaymentMode) => {
    const done = await send(
      `${environment}:${mode}`,
      call({
        path: to('/projects/:projectId/payments/mode', { projectId }),
        method: 'PATCH',
        body: { environment, mode },
        reads: maybe(PaymentModeChange),
      }),
      'Approval requested — approve live payments in the conversation, then switch again.',
      'Could not update payment mode.',
    );
    if (!done) return;
    // A successful reply can still carry a warning: the mode is then saved, but with
    // 'live_not_ready' the notice is shown in the error tone. The reply's data may be absent, in
    // which case the optional chain yields undefined and the plain success text is used.
    setNotice(
      done.data?.warnings.includes('live_not_ready')
        ? {
            tone: 'error',
            text: `${environment} is set to live, but Stripe onboarding is incomplete. Charges remain blocked until the live account is ready.`,
          }
        : { tone: 'success', text: `${environment} now uses ${mode} payments.` },
    );
    reload();
  };
  // Asks for a link to the onboarding page, opens it outside the panel and only then begins the
  // regular refresh, so that progress made over there shows up here without a manual reload.
  const onboard = async () => {
    const done = await send(
      'onboard',
      call({
        path: to('/projects/:projectId/payments/account-link', { projectId }),
        method: 'POST',
        reads: maybe(OutsidePage),
      }),
      'Approval requested — approve payment setup in the conversation, then try again.',
      'Stripe onboarding couldn’t be opened.',
    );
    // Covers both a refusal, which `send` has already reported, and a reply without a url. In
    // either case nothing is opened and no refreshing starts.
    if (!done?.data?.url) return;
    openExternalUrl(done.data.url);
    setOnboarding(true);
  };

  // Both requests must have finished before the account is judged. Otherwise an account still on
  // its way, with data null, would be taken for a missing or unreadable one.
  if (overview.loading || account.loading) return <Spinner label="Reading your payments…" />;
  const hasAccount = account.data !== null;
  // A 404 is a real answer: the project has no account yet, and the form to enable payments is
  // shown. Any other failure leaves the question open. With 500, for example, isUnknown is true
  // and the error note appears, so nobody is invited to enable payments that may already be on.
  const isUnknown = !hasAccount && account.error?.status !== 404;
  // If both requests failed, the overview's message wins. Retrying reloads both, whichever one
  // failed.
  if (!overview.data || isUnknown)
    return <ErrorNote reason={(overview.error ?? account.error)?.message} onRetry={reload} />;
  return (
    <div className="space-y-5">
      {hasAccount ? (
        <Card>
          <ul className="divide-y">
            {Object.entries(overview.data.environments).map(([name, state]) => (
              <EnvironmentRow
                key={name}
                name={name}
                state={state}
                busy={busy}
                onSwitch={(mode) => void switchMode(name, mode)}
              />
            ))}
            {account.data?.charges_enabled ? null : (
              <li className="flex items-center gap-4 px-4 py-3 text-sm">
                <p className="flex-1 text-muted-foreground">
                  Stripe still needs details of your business before it charges real customers.
                </p>
                <Button
                  size="sm"
                  variant="outline"
                  disabled={busy !== null}
                  onClick={onboard}
                  loading={busy === 'onboard'}
                  icon={<ExternalLink aria-hidden="true" />}
                >
                  Complete onboarding
                </Button>
              </li>
            )}
          </ul>
        </Card>
      ) : (
        <EnableForm isBusy={busy === 'enable'} onEnable={enable} />
      )}
      <NoticeLine notice={notice} />
      {hasAccount ? <Records projectId={projectId} /> : null}
    </div>
  );
}

/**
 * Shows one environment with its readiness and its mode, which are independent of each other: live
 * can be chosen while setup is still needed. The row holds no state; a click goes up through
 * onSwitch, and the new mode appears once the overview has been reloaded.
 */
function EnvironmentRow({
  name,
  state: { mode, ready },
  busy,
  onSwitch,
}: {
  name: string;
  state: PaymentEnvironment;
  busy: string | null;
  onSwitch: (mode: PaymentMode) => void;
}) {
  const Mark = ready ? Check : TriangleAlert;
  return (
    <li className="flex items-center gap-4 px-4 py-3 text-sm">
      <div className="flex-1">
        <p className="flex items-center gap-2 font-medium">
          {capital(name)}
          <span
            className={cn(
              'flex items-center gap-1 font-normal text-xs',
              ready ? 'text-success' : 'text-warning',
            )}
          >
            <Mark aria-hidden="true" className="size-3.5" />
            {ready ? 'Ready' : 'Setup needed'}
          </span>
        </p>
        <p className="text-muted-foreground">
          Currently charging in <strong className="font-medium text-foreground">{mode}</strong> mode
        </p>
      </div>
      {/* biome-ignore lint/a11y/useSemanticElements: a fieldset would bring its own layout and legend */}
      <div role="group" aria-label={`Mode of ${name}`} className="flex gap-0.5 rounded-md bg-muted p-0.5">
        {MODES.map(({ value, label }) => {
          // The current mode can't be pressed again, and while any request of the panel runs, the
          // buttons of all rows are disabled. That keeps two mode changes from overlapping.
          const isCurrent = value === mode;
          return (
            <button
              key={value}
              type="button"
              aria-pressed={isCurrent}
              disabled={busy !== null || isCurrent}
              onClick={() => onSwitch(value)}
              className={cn(
                'bm-focus inline-flex h-7 items-center gap-1.5 rounded-sm px-3 font-medium text-muted-foreground hover:text-foreground',
                isCurrent &&
                  (value === 'live'
                    ? 'bg-(--bm-success-dot)/20 text-success hover:text-success'
                    : 'bg-primary text-primary-foreground hover:text-primary-foreground'),
              )}
            >
              {busy === `${name}:${value}` ? <Spinner /> : null}
              {label}
            </button>
          );
        })}
      </div>
    </li>
  );
}

/** Where the payment service opens accounts. */
const COUNTRIES =
  'AE AT AU BE BG BR CA CH CY CZ DE DK EE ES FI FR GB GI GR HK HR HU IE IT JP LI LT LU LV MT MX MY NL NO NZ PL PT RO SE SG SI SK TH US'.split(
    ' ',
  );

/**
 * Collects an email and a country and hands them up. Only blankness is checked here; whether the
 * address is well formed is decided by the panel's `enable`. The email is trimmed on submit, so
 * spaces around it never reach that check.
 */
function EnableForm({
  isBusy,
  onEnable,
}: {
  isBusy: boolean;
  onEnable: (email: string, country: string) => void;
}) {
  const [email, setEmail] = useState('');
  // Runs once, on the first render. The region of the browser's language is preselected if it is
  // in the list: 'de-AT' gives AT. 'en' has no region and 'en-IN' has one that isn't listed, so
  // both end at US.
  const [country, setCountry] = useState(() => {
    const own = new Intl.Locale(navigator.language).region ?? '';
    return COUNTRIES.includes(own) ? own : 'US';
  });
  // Names are always in English, like the rest of the form, and the options are sorted by name,
  // not by code: France comes before Germany although DE precedes FR. A code without a known name
  // is shown as it is.
  const names = new Intl.DisplayNames('en', { type: 'region' });
  const options = COUNTRIES.map((value) => ({ value, label: names.of(value) ?? value })).sort((a, b) =>
    a.label.localeCompare(b.label),
  );
  return (
    <Card className="max-w-xl p-5">
      <h3 className="font-semibold text-base">Take payments in your apps</h3>
      <p className="mt-1 text-muted-foreground text-sm">
        It begins with test payments, in which no money moves.
      </p>
      <Form
        noValidate
        className="mt-4 flex flex-wrap items-end gap-3"
        onSubmit={() => email.trim() && !isBusy && onEnable(email.trim(), country)}
      >
        <Field label="Email" className="min-w-48 flex-1">
          {(control) => (
            <Input
              {...control}
              type="email"
              placeholder="you@example.com"
              value={email}
              onChange={({ target }) => setEmail(target.value)}
            />
          )}
        </Field>
        <Field label="Country" className="w-44">
          {(control) => <Select {...control} value={country} options={options} onChange={setCountry} />}
        </Field>
        <Button type="submit" size="sm" disabled={!email.trim()} loading={isBusy}>
          Enable
        </Button>
      </Form>
    </Card>
  );
}

/**
 * Derived from the column table, so a kind added there appears in the dropdown by itself, in the
 * same order. Only 'methods' needs a label of its own.
 */
const RESOURCES = (Object.keys(PAYMENT_COLUMNS) as PaymentResource[]).map((value) => ({
  value,
  label: value === 'methods' ? 'Payment methods' : capital(value),
}));

/**
 * The kind and mode chosen here only decide what is listed. This mode is separate from the modes
 * of the environments: looking at live records switches nothing to live.
 */
function Records({ projectId }: { projectId: string }) {
  const [resource, setResource] = useState<PaymentResource>('payments');
  const [mode, setMode] = useState<PaymentMode>('test');
  // The kind is part of the path and the mode part of the query, so changing either changes the
  // request. At most 100 rows are asked for, and there is no paging.
  const { data, error, loading, reload } = useQuarnFetch(
    to('/projects/:projectId/payments/resources/:kind', { projectId, kind: resource }),
    {
      reads: listOf(AnyRow),
      query: { mode, limit: 100 },
    },
  );
  // An error and a table can be shown together when rows are still at hand. The spinner appears
  // only while there are none, so a refresh with data present doesn't blank the table.
  return (
    <section aria-label="Records" className="space-y-3">
      <div className="flex items-center gap-2">
        <FilterDropdown label="Records" value={resource} options={RESOURCES} onSelect={setResource} />
        <SegmentedChoice
          size="sm"
          label="Mode of the records"
          value={mode}
          onChange={setMode}
          options={MODES}
        />
      </div>
      {error ? <ErrorNote reason={error.message} onRetry={reload} /> : null}
      {data ? (
        <PaymentResourceTable resource={resource} rows={data} />
      ) : loading ? (
        <Spinner label="Loading…" />
      ) : null}
    </section>
  );
}
