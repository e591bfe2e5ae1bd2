import type { Stamped } from './account';

export interface Mention {
  type: string;
  label: string;
  value: string;
  note?: string;
}

interface Author {
  email: string;
  image_url: string | null;
}

export interface Conversation extends Stamped {
  project_id: string | null;
  web_app_id: string | null;
  project_task_id: string | null;
  title: string | null;
  scope_type: 'project' | 'app' | 'task';
  scope_label: string | null;
  scope_path: string | null;
  status: 'open' | 'ended';
  archived: boolean;
  agent_type: string | null;
  metadata: Record<string, unknown>;
  user_id: string;
  last_message_at: string | null;
}

interface Message extends Stamped {
  conversation_id: string;
  seq: number;
  role: 'user' | 'assistant' | 'tool' | 'system';
  sender: string;
  content: string;
  message_type: string;
  agent_role: string | null;
  agent_type: string | null;
  agent_model: string | null;
  context: Record<string, unknown> | null;
  mentions: Mention[];
  user_id: string | null;
  author: Author | null;
  subtask_id: string | null;
}

export interface Step extends Stamped {
  seq: number;
  conversation_id: string | null;
  run_id: string | null;
  subtask_id: string | null;
  message_id: string | null;
  type: string;
  title: string | null;
  status: string;
  agent: string | null;
  input: unknown;
  output: unknown;
  error: unknown;
  ref_type: string | null;
  ref_id: string | null;
  started_at: string;
  ended_at: string | null;
}

export interface Artifact extends Stamped {
  conversation_id: string | null;
  run_id: string | null;
  subtask_id: string | null;
  kind: string;
  title: string | null;
  description: string | null;
  mime_type: string | null;
  size_bytes: number | null;
  location: 'local' | 'cloud';
  local_path: string | null;
  cloud_url: string | null;
  ref_type: string | null;
  ref_id: string | null;
  data: unknown;
  promoted_at: string | null;
  promoted_note: string | null;
}

export interface JobRun extends Stamped {
  run_key: string;
  device_id: string;
  project_id: string | null;
  conversation_id: string | null;
  task_id: string | null;
  web_app_id: string | null;
  status: 'queued' | 'running' | 'completed' | 'failed' | 'interrupted';
  error: string | null;
  started_at: string;
  ended_at: string | null;
}

export type AiTaskStatus = 'pending' | 'in_progress' | 'waiting_human' | 'completed' | 'failed' | 'cancelled';

export interface AiTask extends Stamped {
  project_id: string;
  user_id: string;
  name: string | null;
  task: string;
  task_input: string;
  status: AiTaskStatus;
  category: string;
  provider: string | null;
  model: string | null;
  is_primary: boolean;
  primary_task_id: string | null;
  is_collab: boolean;
  directory: string | null;
  device_id: string | null;
  employee_ai_agent_id: string | null;
  trigger_id: string | null;
  workflow_execution_id: string | null;
  files: unknown[];
  metadata: Record<string, unknown>;
  current_step: string | null;
  error_message: string | null;
  ended_at: string | null;
  /** Whether an agent of this server took it, not the desktop. */
  by_cloud_agent?: boolean;
}

export interface AiTaskStep extends Stamped {
  ai_agent_task_id: string;
  name: string;
  description: string | null;
  type: string;
  category: string | null;
  status: string;
  agent_id: string | null;
  results: unknown;
  errors: unknown;
  error_message: string | null;
  metadata: Record<string, unknown>;
  duration_ms: number | null;
  step_order: number;
}

export interface AiRequest extends Stamped {
  task_id: string;
  project_id: string;
  type: string;
  status: 'pending' | 'responded' | 'acted' | 'expired' | 'cancelled';
  priority: 'low' | 'normal' | 'high' | 'urgent';
  title: string;
  message: string;
  options: unknown;
  metadata: Record<string, unknown> | null;
  response: unknown;
  timeout_seconds: number | null;
}

export interface WorkRows {
  conversation: Conversation;
  message: Message;
  step: Step;
  artifact: Artifact;
  job_run: JobRun;
  ai_task: AiTask;
  ai_task_step: AiTaskStep;
  ai_request: AiRequest;
}
