/*
 * Finds a user's computer for a project, and reads or changes its name, reach and tools. Two of
 * the reads treat a missing record as an ordinary result and return null, while other failures
 * reach the caller.
 */
import { BridgeDevice, BridgeReach, DeviceTools } from '@/common/records/bridge-device';
import { either, listOf, shaped } from '@/common/records/schema';
import { unlessMissing } from '@/src/actions/cloud-error';
import { cloudRequest, pathSegment } from './core-api';

const ROOT = '/bridge/devices';

/**
 * The answer may be a list or a single device; a single one is wrapped, so the code below deals
 * with lists alone.
 */
const DEVICES = either(
  listOf(BridgeDevice),
  shaped(BridgeDevice, (device) => [device]),
);

/** The user's computer for a project: the named one, else the one seen last. */
export async function getUserBridgeDevice(
  userId: string,
  projectId: string,
  deviceId?: string,
): Promise<BridgeDevice | null> {
  const path = `${ROOT}/user/${pathSegment(userId)}/project/${pathSegment(projectId)}`;
  const devices = (await cloudRequest(path, { reads: DEVICES }).catch(unlessMissing)) ?? [];
  // With devices a and b, asking for b gives b, while an unknown id or none gives a; an empty list
  // gives null. The fallback relies on the order in which the cloud sends them.
  return devices.find((device) => deviceId && device.deviceId === deviceId) ?? devices[0] ?? null;
}

export async function updateBridgeDevice(
  deviceId: string,
  { deviceName, platform }: { deviceName?: string; platform?: string },
): Promise<BridgeDevice> {
  // Fields left undefined stay out of the body, but an empty string is sent. The name goes out
  // under both spellings.
  const body = {
    ...(deviceName === undefined ? {} : { deviceName, device_name: deviceName }),
    ...(platform === undefined ? {} : { platform }),
  };
  return cloudRequest(`${ROOT}/${pathSegment(deviceId)}`, { reads: BridgeDevice, method: 'PATCH', body });
}

export function getBridgeStatus(userId: string, deviceId: string): Promise<BridgeReach | null> {
  const path = `/bridge/status/${pathSegment(userId)}/${pathSegment(deviceId)}`;
  return cloudRequest(path, { reads: BridgeReach }).catch(unlessMissing);
}

export function getDeviceTools(deviceId: string): Promise<DeviceTools> {
  return cloudRequest(`${ROOT}/${pathSegment(deviceId)}/tools`, { reads: DeviceTools });
}

/**
 * Sends the wanted state and not a toggle, so repeating the call asks for the same state again.
 */
export function setDeviceTool(
  deviceId: string,
  categoryId: string,
  toolId: string,
  enabled: boolean,
): Promise<unknown> {
  const path = `${ROOT}/${pathSegment(deviceId)}/tools/${pathSegment(categoryId)}/${pathSegment(toolId)}`;
  return cloudRequest(path, { method: 'PUT', body: { enabled } });
}
