import type { CapabilityParams } from '@/common/bridge/bridge-types';
import type { CapabilityModule, CapabilityOperation, ProjectConfiguration } from './types';

/**
 * Leads a capability and a method to the operation behind them (`capability-table` lists them all). It judges nothing:
 * whoever calls it has checked the call and asked the owner.
 */
export class CapabilityRouter {
  constructor(private readonly capabilities: Readonly<Record<string, CapabilityModule>>) {}

  getHandler(capability: string, method: string): CapabilityOperation | undefined {
    // Only what a module names itself: every object also carries a `constructor`.
    const operations = Object.hasOwn(this.capabilities, capability) ? this.capabilities[capability]! : {};
    return Object.hasOwn(operations, method) ? operations[method] : undefined;
  }

  async execute(
    capability: string,
    method: string,
    params: CapabilityParams,
    settings: ProjectConfiguration = {},
  ): Promise<unknown> {
    const operation = this.getHandler(capability, method);
    if (!operation) throw new Error(`Unknown capability: ${capability}.${method}`);
    return operation(params, settings);
  }

  listCapabilities(): Map<string, string[]> {
    return new Map(Object.entries(this.capabilities).map(([name, module]) => [name, Object.keys(module)]));
  }

  /** Ends the browser that agents have worked in, if there is one. */
  async cleanup(): Promise<void> {
    await this.getHandler('browser', 'closeBrowser')?.({});
  }
}
