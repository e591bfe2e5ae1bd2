import { CreditRow, TaskCharges } from '@/common/records/credit';
import { listOf, readAs } from '@/common/records/schema';
import { cloudRequest, type Query, segment } from './core-api';

type Fields = Record<string, unknown>;

const credit = (organizationId: string, rest = '') => `/credit/${segment(organizationId)}${rest}`;

/** What the organization's agents can still spend. Only told, never changed from here. */
export function getOrganizationCredit(organizationId: string): Promise<{ available_credit: number }> {
  return cloudRequest(credit(organizationId));
}

/** The rows of a paged answer; older ones are the bare list. */
export function unwrapPaginated<T>(reply: T[] | { data?: T[] }): T[] {
  return Array.isArray(reply) ? reply : (reply?.data ?? []);
}

async function history(path: string, query: Query): Promise<{ rows: CreditRow[]; total: number }> {
  const reply = await cloudRequest<unknown[] | { data: unknown[]; total?: number }>(path, { query });
  const rows = readAs(listOf(CreditRow), unwrapPaginated(reply)) ?? [];
  const total = Array.isArray(reply) ? undefined : reply.total;
  return { rows, total: typeof total === 'number' ? total : rows.length };
}

interface HistoryRequest {
  organizationId: string;
  page?: number;
  limit?: number;
}

export function getCreditUsageHistory({ organizationId, page = 1, limit = 15 }: HistoryRequest) {
  return history(credit(organizationId, '/usage'), { page, limit });
}

export function getCreditTopupHistory({ organizationId, page = 1, limit = 15 }: HistoryRequest) {
  return history(credit(organizationId, '/topup'), { page, limit });
}

export function getCreditUsageDetail(organizationId: string, taskId: string): Promise<TaskCharges> {
  return cloudRequest(credit(organizationId, `/usage/${segment(taskId)}/details`), { reads: TaskCharges });
}

export function getCreditStats(organizationId: string): Promise<Fields> {
  return cloudRequest(credit(organizationId, '/stats'));
}

export function getCreditStatsByRange(organizationId: string, range = 'month'): Promise<Fields> {
  return cloudRequest(credit(organizationId, '/stats'), { query: { range } });
}

export function getCreditLedger(organizationId: string, limit = 100): Promise<Fields[]> {
  return cloudRequest(credit(organizationId, '/ledger'), { query: { limit } });
}

/** Answers of another form than expected count as none: the page shows its empty state. */
async function aiUsage<T>(
  organizationId: string,
  kind: string,
  query: Query,
  isWhole: (reply: Fields) => boolean,
): Promise<T | null> {
  const reply = await cloudRequest<Fields>(credit(organizationId, `/ai-usage/${kind}`), { query });
  return reply && isWhole(reply) ? (reply as T) : null;
}

const hasRows = (reply: Fields) => Array.isArray(reply.rows);

export function getAiUsageSummary(
  organizationId: string,
  query: { from: string; to: string; group_by?: string; surface?: string },
): Promise<Fields | null> {
  return aiUsage(organizationId, 'summary', query, (reply) => Boolean(reply.totals));
}

export function getAiUsageExplore(
  organizationId: string,
  query: {
    from: string;
    to: string;
    metric?: string;
    group?: string;
    subgroup?: string;
    surface?: string;
    interval?: string;
    limit?: number;
  },
): Promise<Fields | null> {
  return aiUsage(organizationId, 'explore', query, hasRows);
}

export function getAiUsageLogs(
  organizationId: string,
  query: {
    from: string;
    to: string;
    cursor?: string;
    limit?: number;
    surface?: string;
    modality?: string;
    finish_reason?: string;
    model?: string;
    task_id?: string;
    min_credits?: number;
  },
): Promise<Fields | null> {
  return aiUsage(organizationId, 'logs', query, hasRows);
}
