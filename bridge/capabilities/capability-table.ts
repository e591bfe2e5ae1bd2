import { filesystem } from './filesystem';
import type { CapabilityModule } from './types';

/**
 * What this computer can do, by the names that policy, tools and cloud use. Keep the order: filesystem, shell, browser,
 * clipboard, system, screenshot, input-control, window-context, screen-capture, system-info, notifications, network,
 * process-manager, voice-agent, context-discovery.
 */
export const CAPABILITIES: Readonly<Record<string, CapabilityModule>> = {
  filesystem,
};
