import { BridgeDevice } from '@/common/records/bridge-device';
import { anything, flag, text, textOr } from '@/common/records/schema';
import type { CloudCall } from '@/stand-ins/cloud/call';
import { bearer } from '@/stand-ins/cloud/caller';
import { badRequest, Failure, notFound } from '@/stand-ins/cloud/failure';
import { fieldsOf, readNew, required } from '@/stand-ins/cloud/fields';
import { created } from '@/stand-ins/cloud/reply';
import type { CloudRoutes } from '@/stand-ins/cloud/router';
import type { DeviceRow, DeviceTool } from '@/stand-ins/cloud/rows';

/** Computers: their bridge sign-in, their tools and the commands that reach them. */

const deviceView = (
  call: CloudCall,
  { tools: _, disabled_tools: __, agents: ___, ...device }: DeviceRow,
) => ({
  ...device,
  connected: call.cloud.bridge.isConnected(device.id),
});

const DEVICE = fieldsOf(BridgeDevice, { userId: 'ours', lastSeen: 'ours', connected: 'ours' });

function login(call: CloudCall) {
  const { store, user } = call;
  const { device_id, ...details } = readNew(DEVICE, call.body);
  const { project_id } = readNew({ project_id: text() }, call.body);
  if (!device_id || !project_id) throw badRequest('The sign-in must name the computer and its project.');
  const project = call.need('project', project_id);
  const known = store.first('device', { under: user.id, where: { device_id } });
  const device = known
    ? store.change('device', known.id, { ...details, project_id: project.id })
    : store.insert('device', user.id, {
        ...details,
        device_id,
        user_id: user.id,
        project_id: project.id,
        last_seen: null,
        tools: [],
        disabled_tools: [],
        agents: [],
      });
  return created({
    token: store.issue('brt', user.id, { device: device.id, project: project.id }),
    // By the name under which it was found.
    wsUrl: `ws://${call.headers.host}`,
    user: { id: user.id, email: user.email },
    project: { id: project.id, name: project.name, organization_id: project.organization_id },
    device: { id: device.id, device_id, ...details },
  });
}

function logout(call: CloudCall) {
  const token = bearer(call.headers.authorization) ?? '';
  call.store.revoke('brt', token);
  call.cloud.bridge.signOut(token);
  return { ok: true };
}

/** A computer of this user, by the record's id or the identity it gave itself. */
function findDevice(call: CloudCall, name = call.param('device')): DeviceRow {
  const { store, user } = call;
  const device =
    store.first('device', { under: user.id, where: { device_id: name } }) ??
    store.first('device', { under: user.id, where: { id: name } });
  if (!device) throw notFound('computer');
  return device;
}

function devices(call: CloudCall) {
  const project_id = call.project;
  if (call.param('user') !== call.user.id) throw notFound('user');
  return call.store
    .list('device', { under: call.user.id, where: { project_id }, order: 'last_seen desc' })
    .map((device) => deviceView(call, device));
}

function rename(call: CloudCall) {
  const device = findDevice(call);
  const sent = readNew(DEVICE, call.body);
  const device_name = sent.device_name || device.device_name;
  const platform = sent.platform || device.platform;
  return deviceView(call, call.store.change('device', device.id, { device_name, platform }));
}

function status(call: CloudCall) {
  if (call.param('user') !== call.user.id) throw notFound('user');
  const place = call.param('place');
  const project = call.store.first('device', {
    under: call.user.id,
    where: { project_id: place },
    order: 'last_seen desc',
  });
  const { id, device_id, last_seen } = project ?? findDevice(call, place);
  const connected = call.cloud.bridge.isConnected(id);
  return { state: connected ? 'connected' : 'disconnected', connected, device_id, last_seen };
}

type Risk = 'LOW' | 'MEDIUM' | 'HIGH';

const CATEGORIES: Readonly<Record<string, readonly [name: string, description: string, risk: Risk]>> = {
  'desktop-control': ['Mouse and keyboard', 'Clicks, scrolls and types anywhere on the screen', 'HIGH'],
  'window-management': ['Windows and applications', 'Finds, arranges, starts and ends them', 'MEDIUM'],
  'screen-display': ['Screen', 'Takes pictures of what is on it', 'MEDIUM'],
  'browser-automation': ['Browser', 'Opens pages, reads them and acts on them', 'MEDIUM'],
  'file-system': ['Files', 'Reads, writes, moves and deletes files in the allowed folders', 'HIGH'],
  'shell-terminal': ['Commands', 'Runs commands and scripts', 'HIGH'],
  'system-info': ['About this computer', 'Reads its state and opens applications', 'LOW'],
  'process-management': ['Programs', 'Lists, ends and opens things', 'HIGH'],
  clipboard: ['Clipboard', 'Reads it and puts things on it', 'MEDIUM'],
  notifications: ['Notifications', 'Shows notices and asks in a box', 'LOW'],
  network: ['Network', 'Checks the connection and looks up addresses', 'LOW'],
  'voice-agent': ['Voice assistant', 'Speaks to you, asks you and shows what is going on', 'LOW'],
  'context-discovery': ['What you have open', 'Finds tabs, applications, skills and files', 'LOW'],
};

/** An identifier as a person would write it: `readFile`, `file-system`. */
const inWords = (name: string) => {
  const words = name.replace(/([a-z])([A-Z])/g, '$1 $2').replaceAll('-', ' ');
  return words.charAt(0).toUpperCase() + words.slice(1).toLowerCase();
};

/** The computer's own list of tools, asked afresh while it is connected and kept while it is away. */
async function tools(call: CloudCall) {
  const device = findDevice(call);
  let known = device.tools;
  if (call.cloud.bridge.isConnected(device.id)) {
    const answer = await call.cloud.bridge.command(device.id, { capability: 'tool', action: 'list' }, 10_000);
    if (answer.status === 'success' && Array.isArray(answer.data)) {
      known = (answer.data as DeviceTool[]).map(({ name, description, category }) => ({
        name,
        description,
        category,
      }));
      call.store.change('device', device.id, { tools: known });
    }
  }
  const names = [...new Set(known.map((tool) => tool.category))];
  const categories = names.map((category) => {
    const [name, description, riskLevel] = CATEGORIES[category] ?? [inWords(category), '', 'LOW'];
    return {
      categoryId: category,
      name,
      description,
      riskLevel,
      tools: known
        .filter((tool) => tool.category === category)
        .map((tool) => ({
          toolId: tool.name,
          name: inWords(tool.name),
          description: tool.description,
          enabled: !device.disabled_tools.includes(tool.name),
        })),
    };
  });
  return { categories };
}

function switchTool(call: CloudCall) {
  const device = findDevice(call);
  const toolId = call.param('tool');
  const { enabled } = readNew({ enabled: required(flag()) }, call.body);
  const others = device.disabled_tools.filter((name) => name !== toolId);
  call.store.change('device', device.id, { disabled_tools: enabled ? others : [...others, toolId] });
  return { toolId, enabled };
}

function sendCommand(call: CloudCall) {
  const device = findDevice(call);
  const command = readNew({ capability: textOr(''), action: textOr(''), params: anything() }, call.body);
  if (!command.capability || !command.action)
    throw badRequest('A command names its capability and its action.');
  const off = call.cloud.bridge.switchedOff(device.id, command);
  if (off) throw new Failure(403, 'tool_disabled', off);
  return call.cloud.bridge.command(device.id, command);
}

export const cloudBridgeRoutes: CloudRoutes = {
  'POST /bridge/login': { plainRefusals: true, answer: login },
  'POST /bridge/logout': logout,
  'GET /bridge/devices/user/:user/project/:project': devices,
  'PATCH /bridge/devices/:device': rename,
  'GET /bridge/status/:user/:place': status,
  'GET /bridge/devices/:device/tools': tools,
  'PUT /bridge/devices/:device/tools/:category/:tool': switchTool,
  'POST /bridge/devices/:device/commands': sendCommand,
};
