export interface Stamped {
  id: string;
  created_at: string;
  updated_at: string;
}

export interface User extends Stamped {
  email: string;
  full_name: string | null;
  image_url: string | null;
  active_organization_id: string | null;
  active_project_id: string | null;
  provider: 'email' | 'google';
  /** Salted digest; null for an account that only ever signed in through the browser. */
  password: string | null;
  last_sign_in_at: string;
}

export interface Organization extends Stamped {
  name: string;
  description: string | null;
  logo_url: string | null;
}

export interface Project extends Stamped {
  name: string;
  description: string | null;
  image_url: string | null;
  organization_id: string;
  user_id: string;
  project_type: string;
  is_operation_task: boolean;
  is_enable_cloud: boolean;
  key_prefix: string;
  default_provider: string | null;
  default_model: string | null;
}

export interface Device extends Stamped {
  /** The identity the computer gave itself; `id` is this record's own. */
  device_id: string;
  device_name: string | null;
  platform: string | null;
  user_id: string;
  project_id: string;
  last_seen: string | null;
  tools: DeviceTool[];
  disabled_tools: string[];
  /** The agent tools found on it, as it last reported them. */
  agents: { agentId: string; installed: boolean; authed: string; version: string | null }[];
}

export interface DeviceTool {
  name: string;
  description: string;
  category: string;
}

export interface DesktopSignIn extends Stamped {
  status: 'pending' | 'approved' | 'cancelled' | 'consumed';
  expires_at: string;
  user_id: string | null;
  /** Set when a page opened the sign-in and wants to be called back. */
  return_to: string | null;
  code_challenge: string | null;
  code_challenge_method: string | null;
}

interface Letter extends Stamped {
  to: string;
  subject: string;
  text: string;
  links: string[];
}

export interface AccountRows {
  user: User;
  organization: Organization;
  member: Stamped & { user_id: string };
  project: Project;
  device: Device;
  session: Stamped & { method: string };
  desktop_sign_in: DesktopSignIn;
  letter: Letter;
}
