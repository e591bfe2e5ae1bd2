/*
 * Describes the stored rows of hosted agents, their runs and the events of those runs.
 * `HostedRows` ties each kind name to its shape, and the index joins that map with the others so
 * that store calls are typed by kind.
 */
import type { Stamped } from './row';

export interface HostedAgentRow extends Stamped {
  project_id: string;
  name: string;
  handle: string;
  role: string;
  description: string | null;
  imageUrl: string | null;
  provider: string;
  model: string;
  instructions: string | null;
  status: 'draft' | 'published';
  version: number;
}

export interface AgentRunRow extends Stamped {
  agent_id: string;
  project_id: string;
  status: 'queued' | 'running' | 'completed' | 'failed' | 'cancelled';
  input: { message: string; conversation_id?: string; mentions?: unknown[] };
  output: string | null;
  error: string | null;
  started_at: string | null;
  ended_at: string | null;
  is_test: boolean;
}

/**
 * A kind that isn't listed still compiles, but its rows fall back to the loose `Row`.
 */
export interface HostedRows {
  hosted_agent: HostedAgentRow;
  agent_run: AgentRunRow;
  run_event: Stamped & { seq: number; type: string; data: Record<string, unknown> };
  agent_skills: Stamped & { name?: string; content?: string };
  /** What an agent was when it was published. */
  agent_version: Stamped & { version: number; settings: Partial<HostedAgentRow> };
}
