/*
 * Reports an organization's credit and its AI usage, along with what a single project takes up.
 * Credit routes read `credit_entry` rows, while the usage routes read `usage` rows through
 * `between`, which applies the time window and the shared filters. `summary` and `explore` then
 * divide those rows into groups and time buckets and total each with `sumUp`; `logs` lists them
 * one by one.
 */
import type { CloudCall } from '@/stand-ins/cloud/call';
import { balanceOf } from '@/stand-ins/cloud/credits';
import { badRequest } from '@/stand-ins/cloud/failure';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { Row } from '@/stand-ins/cloud/rows';
import type { RowQuery } from '@/stand-ins/cloud/store';
import {
  buckets,
  cacheHitRate,
  groupedByField,
  METRICS,
  spanOf,
  sumUp,
  USAGE_GROUPS,
} from '@/stand-ins/cloud/usage';

/** An organization's credit, and what it was spent on. */

const organization = (call: CloudCall) => call.need('organization', call.param('organization')).id;

/**
 * Returns a handler bound to one type of entry, so charges and top-ups share the same paging and
 * shape. The count and the page use the same query and therefore agree.
 */
function entries(type: string) {
  return (call: CloudCall) => {
    const query: RowQuery = { under: organization(call), where: { type }, order: 'newest' };
    return call.paged(15, call.store.count('credit_entry', query), (window) =>
      call.store.list('credit_entry', { ...query, ...window }).map((entry) => ({
        id: entry.id,
        task_id: entry.task_id ?? null,
        remark: entry.remark,
        created_at: entry.created_at,
        credit_amount: entry.credit_amount,
      })),
    );
  };
}

function chargesOfTask(call: CloudCall) {
  const where = { type: 'charge', task_id: call.param('task') };
  const charges = call.store.list('credit_entry', { under: organization(call), where });
  return {
    charges: charges.map(({ id, created_at, credit_amount, status }) => ({
      id,
      created_at,
      credit_amount,
      status,
    })),
  };
}

/**
 * These are rolling lengths in days, not calendar periods: a month is the last 30 days.
 */
const DAYS: Record<string, number> = { day: 1, week: 7, month: 30, year: 365 };

function stats(call: CloudCall) {
  const under = organization(call);
  const range = call.asked('range') ?? 'month';
  const days = DAYS[range];
  // An unknown name finds no number of days and is refused before any date is calculated.
  if (!days) throw badRequest(`"range" must be one of ${Object.keys(DAYS).join(', ')}.`);
  // For `week` this goes back 7 × 86,400,000 = 604,800,000 milliseconds from now.
  const since = new Date(Date.now() - days * 86_400_000).toISOString();
  const sum = (type: string) =>
    call.store
      .list('credit_entry', { under, where: { type, created_at: { above: since } } })
      .reduce((total, entry) => total + Number(entry.credit_amount), 0);
  // The sums cover the chosen range, but the available credit is the present balance whatever the
  // range.
  return {
    spent: sum('charge'),
    topped_up: sum('topup'),
    available_credit: balanceOf(call.store, under),
    range,
  };
}

function ledger(call: CloudCall) {
  // Only the limit of the window is used, so this shows the newest entries and cannot page further
  // back.
  const query: RowQuery = { under: organization(call), order: 'newest', limit: call.window(100).limit };
  return call.store
    .list('credit_entry', query)
    .map(({ id, type, credit_amount, balance, remark, created_at }) => ({
      id,
      type,
      credit_amount,
      balance,
      remark,
      created_at,
    }));
}

function askedTime(call: CloudCall, name: string): number {
  // A missing value is parsed as empty text and gives NaN, so it is refused just like one that is
  // not a date.
  const time = Date.parse(call.asked(name) ?? '');
  if (Number.isNaN(time)) throw badRequest(`"${name}" must be a date.`);
  return time;
}

function between(call: CloudCall, from: number, to: number, more: RowQuery['where'] = {}): Row[] {
  // One millisecond is taken off `from` so that a row stamped at that very instant still counts as
  // above it. The upper end is applied to the fetched rows below and includes `to` itself.
  const where = {
    surface: call.asked('surface'),
    created_at: { above: new Date(from - 1).toISOString() },
    ...more,
  };
  const rows = call.store.list('usage', { under: organization(call), where });
  return rows.filter(({ created_at }) => Date.parse(created_at) <= to);
}

function summary(call: CloudCall) {
  const [from, to] = [askedTime(call, 'from'), askedTime(call, 'to')];
  const span = spanOf(from, to);
  const rows = between(call, from, to);
  const totals = sumUp(rows);
  // Input and output tokens together are the base of the blended price: 2 credits for 500,000
  // tokens make 4 per million. Without tokens the price is null, not a division by zero.
  const tokens = totals.inputTokens + totals.outputTokens;
  // An unknown grouping falls back to the model here, whereas `explore` refuses it.
  const field = USAGE_GROUPS[call.asked('group_by') ?? 'model'] ?? 'model';
  // `previous` covers the stretch of the same length just before this one and stops a millisecond
  // short of `from`, so no row counts twice. For 1000 to 1500 that is 500 to 999.
  return {
    totals: {
      ...totals,
      cacheHitRate: cacheHitRate(totals),
      blendedCreditsPerMillionTokens: tokens === 0 ? null : (totals.creditsSpent / tokens) * 1e6,
    },
    previous: sumUp(between(call, from - (to - from), from - 1)),
    series: buckets(rows, span).map(({ at, rows: own }) => ({ at, ...sumUp(own) })),
    window: { interval: span.interval },
    groups: [...groupedByField(rows, field)]
      .map(([key, own]) => ({ key, ...sumUp(own) }))
      .sort((a, b) => b.creditsSpent - a.creditsSpent),
  };
}

function explore(call: CloudCall) {
  const span = spanOf(askedTime(call, 'from'), askedTime(call, 'to'), call.asked('interval'));
  const metric = call.asked('metric') ?? 'credits';
  const measure = METRICS[metric];
  const group = call.asked('group') ?? 'model';
  const subgroup = call.asked('subgroup');
  // All the names are checked before any rows are read; the lookups further down rely on this.
  if (!measure || !USAGE_GROUPS[group] || (subgroup && !USAGE_GROUPS[subgroup]))
    throw badRequest('This way to look at the usage is not known.');
  // The span's own ends are used, so the rows come from the same stretch that the buckets are made
  // for.
  const rows = between(call, span.from, span.to);
  const total = measure(sumUp(rows));
  // Gives one flat list of parts: one per group, or one per pair of group and subgroup if a
  // subgroup was asked for.
  const parts = [...groupedByField(rows, USAGE_GROUPS[group])].flatMap(([key, own]) =>
    subgroup
      ? [...groupedByField(own, USAGE_GROUPS[subgroup]!)].map(([subKey, part]) => ({ key, subKey, part }))
      : [{ key, part: own }],
  );
  const found = parts.map(({ part, ...names }) => {
    // The metric is taken from the summed rows of each bucket, and `sum` from those of the whole
    // part, not by adding up the points. That way a metric that is a ratio is also worked out from
    // its full totals. The average is per bucket: a sum of 12 over 4 buckets is 3.
    const series = buckets(part, span).map(({ at, rows: own }) => ({ at, value: measure(sumUp(own)) }));
    const values = series.map((point) => point.value);
    const sum = measure(sumUp(part));
    return {
      ...names,
      series,
      sum,
      shareOfTotal: total === 0 ? 0 : sum / total,
      avg: sum / values.length,
      max: Math.max(...values),
      min: Math.min(...values),
      current: values.at(-1) ?? 0,
    };
  });
  // Sorted before the cut, so the limit drops the smallest parts.
  found.sort((a, b) => b.sum - a.sum);
  return {
    metric,
    group,
    ...(subgroup && { subgroup }),
    window: { interval: span.interval },
    rows: found.slice(0, call.window(500).limit),
  };
}

function logs(call: CloudCall) {
  const cursor = call.asked('cursor');
  const { limit } = call.window(50);
  const least = Number(call.asked('min_credits') ?? 0);
  const more = {
    finishReason: call.asked('finish_reason'),
    model: call.asked('model'),
    task_id: call.asked('task_id'),
    modality: call.asked('modality'),
  };
  // The cursor is the time of the last row already shown, and only earlier rows pass. Comparing
  // times as text works here because ISO times of one format sort in order of time.
  const rows = between(call, askedTime(call, 'from'), askedTime(call, 'to'), more)
    .filter((row) => Number(row.creditsSpent) >= least && (!cursor || row.created_at < cursor))
    .sort((a, b) => b.created_at.localeCompare(a.created_at));
  // Fields that a row lacks go out as null, except `finishReason`, which is left out. The hit rate
  // passes a single row through `sumUp`, so it follows the same formula as the totals.
  const page = rows.slice(0, limit).map((row) => ({
    id: row.id,
    at: row.created_at,
    model: row.model,
    surface: row.surface,
    task_id: row.task_id ?? null,
    modelCalls: row.modelCalls ?? null,
    creditsSpent: row.creditsSpent,
    inputTokens: row.inputTokens ?? null,
    cachedInputTokens: row.cachedInputTokens ?? null,
    outputTokens: row.outputTokens ?? null,
    reasoningTokens: row.reasoningTokens ?? null,
    cacheHitRate: cacheHitRate(sumUp([row])),
    latencyMs: row.latencyMs ?? null,
    ttftMs: row.ttftMs ?? null,
    ...(row.finishReason ? { finishReason: row.finishReason } : {}),
  }));
  // `rows` holds everything left after the cursor. If that is more than one page, the last shown
  // time leads to the next; otherwise null ends the list.
  return { rows: page, nextCursor: rows.length > limit ? page.at(-1)!.at : null };
}

function projectUsage(call: CloudCall) {
  // The project only serves to find its organization: the credits and seats below are those of the
  // whole organization.
  const { organization_id: under } = call.need('project', call.project);
  const now = new Date();
  // The period is the current calendar month in UTC. In December the month index passes 11, and
  // `Date.UTC` rolls over to 1 January of the next year.
  const from = new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth(), 1)).toISOString();
  const to = new Date(Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + 1, 1)).toISOString();
  const spent = call.store.list('usage', { under, where: { created_at: { above: from } } });
  const members = call.store.count('member', { under });
  // The seats included are set to the number of members, so the seats used never exceed them.
  return {
    credits: { used: sumUp(spent).creditsSpent, available: balanceOf(call.store, under) },
    seats: { used: members, included: members },
    period: { from, to },
  };
}

/** What the project's own surroundings take up now. Traffic is not measured here, so it is not listed. */
async function infrastructure(call: CloudCall) {
  const { store, project } = call;
  // Taken once, so all items carry the same time even though the size of the database is awaited
  // in between.
  const at = new Date().toISOString();
  const item = (key: string, value: number, unit: string) => ({ key, value, unit, at, live: true });
  // Adds up the sizes recorded in the project's file rows; the stored files themselves are not
  // measured.
  const stored = store.list('file', { project }).reduce((sum, { size }) => sum + size, 0);
  return {
    items: [
      item('storage', stored, 'bytes'),
      item('database', await call.cloud.databases.size(project), 'bytes'),
      item('deploys', store.count('deployment', { project }), 'deployments'),
    ],
  };
}

const CREDIT = '/credit/:organization';

export const cloudUsageRoutes: CloudRoutes = {
  [`GET ${CREDIT}`]: (call) => ({ available_credit: balanceOf(call.store, organization(call)) }),
  [`GET ${CREDIT}/usage`]: entries('charge'),
  [`GET ${CREDIT}/usage/:task/details`]: chargesOfTask,
  [`GET ${CREDIT}/topup`]: entries('topup'),
  [`GET ${CREDIT}/stats`]: stats,
  [`GET ${CREDIT}/ledger`]: ledger,
  [`GET ${CREDIT}/ai-usage/summary`]: summary,
  [`GET ${CREDIT}/ai-usage/explore`]: explore,
  [`GET ${CREDIT}/ai-usage/logs`]: logs,
  'GET /projects/:project/usage': projectUsage,
  'GET /projects/:project/infra-usage': infrastructure,
};
