/*
 * Reads an organization's credit and AI usage from the account's cloud. The paths are built by one
 * helper and go to cloudRequest, mostly with the record that the reply is read as. The statistics
 * and the ledger name no record and come back as unknown, so a caller has to check their shape
 * before using them.
 */
import { AiUsageExploreResult, AiUsageLog, AiUsageSummary } from '@/common/records/ai-usage';
import { CreditBalance, CreditPage, TaskCharges } from '@/common/records/credit';
import { cloudRequest, pathSegment } from './core-api';

/**
 * Encodes the organization's id but appends the rest as it stands: "a/b" with "/usage" gives
 * "/credit/a%2Fb/usage". An id such as ".." makes pathSegment throw, and since the functions here
 * aren't async, that throw comes at once and not as a rejected promise.
 */
const credit = (organizationId: string, rest = '') => `/credit/${pathSegment(organizationId)}${rest}`;

/** What the organization's agents can still spend. Only told, never changed from here. */
export function getOrganizationCredit(organizationId: string): Promise<CreditBalance> {
  return cloudRequest(credit(organizationId), { reads: CreditBalance });
}

interface HistoryRequest {
  organizationId: string;
  page?: number;
  limit?: number;
}

export function getCreditUsageHistory({
  organizationId,
  page = 1,
  limit = 15,
}: HistoryRequest): Promise<CreditPage> {
  return cloudRequest(credit(organizationId, '/usage'), { reads: CreditPage, query: { page, limit } });
}

export function getCreditTopupHistory({
  organizationId,
  page = 1,
  limit = 15,
}: HistoryRequest): Promise<CreditPage> {
  return cloudRequest(credit(organizationId, '/topup'), { reads: CreditPage, query: { page, limit } });
}

export function getCreditUsageDetail(organizationId: string, taskId: string): Promise<TaskCharges> {
  // The task's id is encoded here because the helper leaves its second argument alone.
  return cloudRequest(credit(organizationId, `/usage/${pathSegment(taskId)}/details`), {
    reads: TaskCharges,
  });
}

export function getCreditStats(organizationId: string): Promise<unknown> {
  return cloudRequest(credit(organizationId, '/stats'));
}

export function getCreditStatsByRange(organizationId: string, range = 'month'): Promise<unknown> {
  // The same path as getCreditStats; only the range in the query sets them apart.
  return cloudRequest(credit(organizationId, '/stats'), { query: { range } });
}

export function getCreditLedger(organizationId: string, limit = 100): Promise<unknown> {
  return cloudRequest(credit(organizationId, '/ledger'), { query: { limit } });
}

export function getAiUsageSummary(
  organizationId: string,
  query: { from: string; to: string; group_by?: string; surface?: string },
): Promise<AiUsageSummary> {
  return cloudRequest(credit(organizationId, '/ai-usage/summary'), { reads: AiUsageSummary, query });
}

export function getAiUsageExplore(
  organizationId: string,
  query: {
    /**
     * Both ends of the period are required, but their format isn't checked here.
     */
    from: string;
    to: string;
    metric?: string;
    group?: string;
    subgroup?: string;
    surface?: string;
    interval?: string;
    limit?: number;
  },
): Promise<AiUsageExploreResult> {
  return cloudRequest(credit(organizationId, '/ai-usage/explore'), { reads: AiUsageExploreResult, query });
}

export function getAiUsageLogs(
  organizationId: string,
  query: {
    from: string;
    to: string;
    /**
     * The log goes on from a cursor, unlike the credit histories, which count pages.
     */
    cursor?: string;
    limit?: number;
    surface?: string;
    modality?: string;
    finish_reason?: string;
    model?: string;
    task_id?: string;
    min_credits?: number;
  },
): Promise<AiUsageLog> {
  return cloudRequest(credit(organizationId, '/ai-usage/logs'), { reads: AiUsageLog, query });
}
