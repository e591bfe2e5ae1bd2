/*
 * Binds two lookups and one change, which names 'bridge', for bridge devices.
 */
import { pageActions } from './page-actions';

const { changes, looks } = pageActions('bridge-devices');

export const getUserBridgeDevice = looks('getUserBridgeDevice');
export const getDeviceTools = looks('getDeviceTools');
export const setDeviceTool = changes('setDeviceTool', ['bridge']);
