import type { ToolDefinition, ToolListing } from '@/common/bridge/bridge-types';
import { contextDiscoveryTools, voiceAgentTools } from './assistant';
import { browserAutomationTools } from './browser';
import {
  clipboardTools,
  fileSystemTools,
  networkTools,
  notificationTools,
  processManagementTools,
  shellTerminalTools,
  systemInfoTools,
} from './computer';
import { desktopControlTools, screenDisplayTools, windowManagementTools } from './desktop';

/**
 * What agents are told they can do on a computer, each tool leading to one operation of a capability. What they may do
 * is decided by that operation, never by the tool's name.
 */
export const ALL_TOOLS: readonly ToolDefinition[] = [
  ...desktopControlTools,
  ...windowManagementTools,
  ...screenDisplayTools,
  ...browserAutomationTools,
  ...fileSystemTools,
  ...shellTerminalTools,
  ...systemInfoTools,
  ...processManagementTools,
  ...clipboardTools,
  ...notificationTools,
  ...networkTools,
  ...voiceAgentTools,
  ...contextDiscoveryTools,
];

/** By its name, else by the name of the operation it leads to. */
export function findToolByName(name: string, tools = ALL_TOOLS): ToolDefinition | undefined {
  return tools.find((tool) => tool.name === name) ?? tools.find((tool) => tool.method === name);
}

/** The tools as agents see them. */
export const getToolListPayload = (tools = ALL_TOOLS): ToolListing[] =>
  tools.map(({ name, description, category, parameters }) => ({ name, description, category, parameters }));
