import type { CapabilityParams, CapabilityRequest, ToolDefinition } from '@/common/bridge/bridge-types';

export type ApprovalDecision = 'allow_once' | 'allow_always' | 'deny';

/** How the user is asked before a command of the cloud runs. A question that can't be put is a "deny". */
export interface ApprovalPort {
  /** Replaces the requests that need no question any more. */
  loadAlwaysAllowRules(rules: readonly string[]): void;
  isAlwaysAllowed(request: CapabilityRequest): boolean;
  requestApproval(request: CapabilityRequest): Promise<ApprovalDecision>;
}

/**
 * What this computer can do for an agent. One instance serves the cloud and local agents alike,
 * since capabilities such as the browser keep a session.
 */
export interface CapabilityPort {
  tools: readonly ToolDefinition[];
  /** By tool name first, then by method name. */
  findTool(name: string): ToolDefinition | undefined;
  has(capability: string, method: string): boolean;
  /** Fails with the capability's own error, or with `unknownCapability`. */
  execute(capability: string, method: string, params: CapabilityParams): Promise<unknown>;
  cleanup(): Promise<void>;
  approvals: ApprovalPort;
}

export const unknownCapability = (capability: string, method: string) =>
  new Error(`Unknown capability: ${capability}.${method}`);

/** A computer that offers nothing: every command is told so, and nobody is asked to allow what can't run. */
export const noCapabilities: CapabilityPort = {
  tools: [],
  findTool: () => undefined,
  has: () => false,
  execute: async (capability, method) => {
    throw unknownCapability(capability, method);
  },
  cleanup: async () => {},
  approvals: {
    loadAlwaysAllowRules: () => {},
    isAlwaysAllowed: () => false,
    requestApproval: async () => 'deny',
  },
};
