/*
 * Creates the `usage` actions, for credit and AI usage, from one `looks` bound to that group. Each
 * export repeats its action's name.
 */
import { pageActions } from './page-actions';

const { looks } = pageActions('usage');

export const getOrganizationCredit = looks('getOrganizationCredit');
export const getCreditUsageHistory = looks('getCreditUsageHistory');
export const getCreditUsageDetail = looks('getCreditUsageDetail');
export const getAiUsageSummary = looks('getAiUsageSummary');
export const getAiUsageExplore = looks('getAiUsageExplore');
export const getAiUsageLogs = looks('getAiUsageLogs');
