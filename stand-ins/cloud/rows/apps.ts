import type { Manifest } from '@/stand-ins/cloud/catalog/app-types';
import type { Stamped } from './row';

export interface AppRow extends Stamped {
  project_id: string;
  organization_id: string;
  name: string;
  description: string | null;
  type: string;
  framework: string | null;
  is_primary: boolean;
  deployable: boolean;
  uses_local_agent: boolean;
  status: 'active';
  deployment_status: 'not_deployed' | 'building' | 'live' | 'error';
  preview_url: string | null;
  production_url: string | null;
  preview_deployment_url: string | null;
  production_deployment_url: string | null;
  screenshot_url: string | null;
  builder_url: string | null;
  preview: Record<string, unknown> | null;
  config: Record<string, unknown>;
  /** The stack's manifest as it was when the app was made. */
  manifest: Manifest;
}

interface AppFolder extends Stamped {
  project_id: string;
  /** Null for the project's own folder. */
  web_app_id: string | null;
  device_id: string;
  local_path: string;
}

export const ENVIRONMENTS = ['production', 'preview', 'development'] as const;
export type VariableEnvironment = (typeof ENVIRONMENTS)[number];

export interface VariableRow extends Stamped {
  key: string;
  values: Partial<Record<VariableEnvironment, string>>;
  is_secret: boolean;
  description: string | null;
  /** When a key that the product manages was last replaced. */
  rotated_at: string | null;
}

/** One thing that a person does to set an app up. */
export interface AppSetupStep {
  id: string;
  title: string;
  description: string;
  status: 'todo' | 'done';
  verifiable: boolean;
  url?: string;
}

export interface AppRows {
  app: AppRow;
  app_folder: AppFolder;
  variable: VariableRow;
}
