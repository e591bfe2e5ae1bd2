import { unlessMissing } from '@/src/actions/cloud-error';
import { cloudRequest, segment } from './core-api';

export interface BridgeDevice {
  id: string;
  deviceId: string;
  deviceName: string | null;
  platform: string | null;
  userId: string;
  projectId: string;
  lastSeen: string | null;
}

export interface DeviceToolCategory {
  categoryId: string;
  name: string;
  description: string;
  riskLevel: string;
  tools: { toolId: string; name: string; description: string; enabled: boolean }[];
}

const ROOT = '/bridge/devices';

/** The backend has sent both spellings of these fields. */
function readDevice(row: Record<string, unknown>): BridgeDevice {
  const text = (camel: string, snake: string) => (row[camel] ?? row[snake] ?? null) as string | null;
  return {
    id: String(row.id),
    deviceId: text('deviceId', 'device_id') ?? '',
    deviceName: text('deviceName', 'device_name'),
    platform: (row.platform ?? null) as string | null,
    userId: text('userId', 'user_id') ?? '',
    projectId: text('projectId', 'project_id') ?? '',
    lastSeen: text('lastSeen', 'last_seen'),
  };
}

/** The user's computer for a project: the named one, else the one seen last. */
export async function getUserBridgeDevice(
  userId: string,
  projectId: string,
  deviceId?: string,
): Promise<BridgeDevice | null> {
  const path = `${ROOT}/user/${segment(userId)}/project/${segment(projectId)}`;
  const answer = await cloudRequest<Record<string, unknown> | Record<string, unknown>[]>(path).catch(
    unlessMissing,
  );
  if (!answer) return null;
  if (!Array.isArray(answer)) return readDevice(answer);
  const devices = answer.map(readDevice);
  return devices.find((device) => deviceId && device.deviceId === deviceId) ?? devices[0] ?? null;
}

export async function updateBridgeDevice(
  deviceId: string,
  { deviceName, platform }: { deviceName?: string; platform?: string },
): Promise<BridgeDevice> {
  const body = {
    ...(deviceName === undefined ? {} : { deviceName, device_name: deviceName }),
    ...(platform === undefined ? {} : { platform }),
  };
  return readDevice(await cloudRequest(`${ROOT}/${segment(deviceId)}`, { method: 'PATCH', body }));
}

interface BridgeState {
  state: string;
  connected: boolean;
  device_id: string;
  last_seen: string | null;
}

export function getBridgeStatus(userId: string, deviceId: string): Promise<BridgeState | null> {
  return cloudRequest<BridgeState>(`/bridge/status/${segment(userId)}/${segment(deviceId)}`).catch(
    unlessMissing,
  );
}

export function getDeviceTools(deviceId: string): Promise<{ categories: DeviceToolCategory[] }> {
  return cloudRequest(`${ROOT}/${segment(deviceId)}/tools`);
}

export function setDeviceTool(
  deviceId: string,
  categoryId: string,
  toolId: string,
  enabled: boolean,
): Promise<unknown> {
  const path = `${ROOT}/${segment(deviceId)}/tools/${segment(categoryId)}/${segment(toolId)}`;
  return cloudRequest(path, { method: 'PUT', body: { enabled } });
}
