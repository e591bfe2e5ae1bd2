import { pageActions } from './page-actions';
import type * as server from './server/bridge-devices';

export const { getUserBridgeDevice, getDeviceTools, setDeviceTool } =
  pageActions<typeof server>('bridge-devices');
