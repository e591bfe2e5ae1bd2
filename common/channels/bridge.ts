export type BridgeRequests = object;

export type BridgePushes = object;
