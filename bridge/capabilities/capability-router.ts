import type { CapabilityParams } from '@/common/bridge/bridge-types';
import type { CapabilityModule, CapabilityOperation } from './types';

/**
 * What this computer can do. Keep the order: filesystem, shell, browser, clipboard, system, screenshot, input-control,
 * window-context, screen-capture, system-info, notifications, network, process-manager, voice-agent, context-discovery.
 */
const CAPABILITIES: Readonly<Record<string, CapabilityModule>> = {};

/**
 * Leads a capability and a method to the operation behind them. It judges nothing: whoever calls it has checked the
 * call and asked the owner.
 */
export class CapabilityRouter {
  constructor(private readonly capabilities = CAPABILITIES) {}

  getHandler(capability: string, method: string): CapabilityOperation | undefined {
    // Only what a module names itself: every object also carries a `constructor`.
    const operations = Object.hasOwn(this.capabilities, capability) ? this.capabilities[capability]! : {};
    return Object.hasOwn(operations, method) ? operations[method] : undefined;
  }

  async execute(capability: string, method: string, params: CapabilityParams): Promise<unknown> {
    const operation = this.getHandler(capability, method);
    if (!operation) throw new Error(`Unknown capability: ${capability}.${method}`);
    return operation(params);
  }

  listCapabilities(): Map<string, string[]> {
    return new Map(Object.entries(this.capabilities).map(([name, module]) => [name, Object.keys(module)]));
  }
}
