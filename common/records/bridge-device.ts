import { flag, id, listIn, listOf, type Read, record, text, textOr } from './schema';

/** A computer of the user's, as the cloud knows it. */
export const BridgeDevice = record({
  id: id(),
  /** What the computer calls itself. */
  deviceId: textOr(''),
  deviceName: text(),
  platform: text(),
  userId: textOr(''),
  projectId: textOr(''),
  lastSeen: text(),
  /** The app runs there, and is online. */
  connected: flag(),
});

const DeviceToolCategory = record({
  categoryId: id(),
  name: textOr(''),
  description: textOr(''),
  riskLevel: textOr(''),
  tools: listIn(record({ toolId: id(), name: textOr(''), description: textOr(''), enabled: flag() })),
});

/** What agents in the cloud can do on it. */
export const DeviceTools = record({ categories: listOf(DeviceToolCategory) });

export type BridgeDevice = Read<typeof BridgeDevice>;
export type DeviceToolCategory = Read<typeof DeviceToolCategory>;
export type DeviceTools = Read<typeof DeviceTools>;

/** Whether the cloud reaches a computer now. */
export const BridgeReach = record({
  connected: flag(),
  device_id: text(),
  last_seen: text(),
});
export type BridgeReach = Read<typeof BridgeReach>;
