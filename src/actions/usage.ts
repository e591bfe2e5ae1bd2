import { pageActions } from './page-actions';
import type * as server from './server/usage';

export const {
  getOrganizationCredit,
  getCreditUsageHistory,
  getCreditUsageDetail,
  getAiUsageSummary,
  getAiUsageExplore,
  getAiUsageLogs,
} = pageActions<typeof server>('usage');
