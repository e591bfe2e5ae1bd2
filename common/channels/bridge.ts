import type {
  BridgeActivityEntry,
  BridgeResult,
  BridgeState,
  BridgeStatus,
  SecurityPolicy,
} from '@/common/bridge/bridge-types';

/** Without a bridge client the two reads answer null. */
export interface BridgeRequests {
  'bridge:getStatus': () => BridgeStatus | null;
  'bridge:connect': () => BridgeResult;
  'bridge:forceReconnect': () => BridgeResult;
  'bridge:disconnect': () => BridgeResult;
  'bridge:login': (userId: string, projectId: string, accessToken: string) => BridgeResult;
  'bridge:logout': () => BridgeResult;
  'bridge:getActivityLog': (limit?: number) => BridgeActivityEntry[];
  'bridge:clearActivityLog': () => BridgeResult;
  'bridge:updateSecurity': (policy: Partial<SecurityPolicy>) => BridgeResult;
  'bridge:getSecurity': () => SecurityPolicy | null;
  'bridge:setEnabled': (enabled: boolean) => BridgeResult;
}

export interface BridgePushes {
  'bridge:stateChanged': BridgeState;
  'bridge:activity': BridgeActivityEntry;
  'bridge:tokenExpired': undefined;
  'bridge:deviceNotRegistered': undefined;
}
