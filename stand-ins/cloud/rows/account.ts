import type { BrimletUser, Organization as OrganizationRecord } from '@/common/records/account';
import type { BridgeDevice } from '@/common/records/bridge-device';
import type { Project as ProjectRecord } from '@/common/records/project';
import type { Kept, Stamped } from './row';

export interface UserRow extends Kept<BrimletUser> {
  provider: 'email' | 'google';
  /** Salted digest; null for an account that only ever signed in through the browser. */
  password: string | null;
  last_sign_in_at: string;
}

export type OrganizationRow = Kept<OrganizationRecord>;

export interface ProjectRow extends Kept<ProjectRecord> {
  is_operation_task: boolean;
  key_prefix: string;
}

/** `device_id` is the identity that the computer gave itself, `id` this record's own. */
export interface DeviceRow extends Kept<BridgeDevice> {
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
  user: UserRow;
  organization: OrganizationRow;
  member: Stamped & { user_id: string };
  project: ProjectRow;
  device: DeviceRow;
  session: Stamped & { method: string };
  desktop_sign_in: DesktopSignIn;
  letter: Letter;
}
