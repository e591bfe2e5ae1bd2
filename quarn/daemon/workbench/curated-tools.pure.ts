import { operationRecord } from '@/common/bridge/operations.pure';
import { isUnattended, requiresInteractiveApproval } from '@/quarn/daemon/server/approval-rules.pure';
import type { RouteRunContext } from '@/quarn/daemon/server/types';

/** What agents on this computer may do with it. Whatever nobody has described is shut to them. */
export const isCurated = (capability: string, method: string): boolean =>
  operationRecord(capability, method)?.localAgents ?? false;

/** Whether the owner is asked before a call. For a run that nobody watches "auto" is no answer. */
export const mustPromptForApproval = (
  requiresApproval: boolean,
  run?: Pick<RouteRunContext, 'autonomy' | 'origin'>,
): boolean =>
  run && isUnattended(run) ? requiresApproval : requiresInteractiveApproval(requiresApproval, run?.autonomy);
