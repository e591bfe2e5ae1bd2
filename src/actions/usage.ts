import { pageActions } from './page-actions';
import type * as server from './server/usage';

export type { CreditRow } from './server/usage';

export const {
  getOrganizationCredit,
  getCreditUsageHistory,
  getCreditTopupHistory,
  getCreditUsageDetail,
  getCreditStats,
  getCreditStatsByRange,
  getCreditLedger,
  getAiUsageSummary,
  getAiUsageExplore,
  getAiUsageLogs,
} = pageActions<typeof server>('usage');
