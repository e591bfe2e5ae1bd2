import type { BridgeConfig } from '@/common/bridge/bridge-types';
import { mergeSecurityPolicy } from '@/common/bridge/security-defaults.pure';
import type { ApprovalSurface, DeckSettings } from '@/common/channels/shell';

/** The app's settings, kept in one file per user. */
export interface AppConfig {
  supabaseUrl: string;
  supabaseAnonKey: string;
  appName: string;
  version: string;
  theme: 'light' | 'dark' | 'system';
  autoUpdates: boolean;
  debugMode: boolean;
  bridge: BridgeConfig;
  commandDeck?: DeckSettings;
  approvalSurface?: ApprovalSurface;
}

const TEMPLATE_FIELDS = {
  SUPABASE_URL: 'supabaseUrl',
  SUPABASE_ANON_KEY: 'supabaseAnonKey',
  APP_NAME: 'appName',
  VERSION: 'version',
  THEME: 'theme',
  AUTO_UPDATES: 'autoUpdates',
  DEBUG_MODE: 'debugMode',
} as const satisfies Record<string, keyof AppConfig>;

/** The template that ships with the app, in the names of the configuration. Unknown keys are dropped. */
function mapTemplateConfig(template: Record<string, unknown>): Partial<AppConfig> {
  const fields = Object.entries(TEMPLATE_FIELDS).filter(([key]) => template[key] !== undefined);
  return Object.fromEntries(fields.map(([key, field]) => [field, template[key]]));
}

/** Lays the template over the defaults and the user's own file over both. */
export function mergeConfig(
  defaults: AppConfig,
  template: Record<string, unknown>,
  user: Partial<AppConfig>,
): AppConfig {
  return {
    ...defaults,
    ...mapTemplateConfig(template),
    ...user,
    // A file outlives the release that wrote it.
    version: defaults.version,
    bridge: repairBridge(defaults.bridge, user.bridge),
  };
}

/**
 * A saved copy may name a backend that is no longer the current one, or a policy from before a
 * default was added: neither survives a launch.
 */
function repairBridge(defaults: BridgeConfig, saved: Partial<BridgeConfig> | null | undefined): BridgeConfig {
  if (!saved) return defaults;
  return {
    ...defaults,
    ...saved,
    serverUrl: defaults.serverUrl,
    coreApiUrl: defaults.coreApiUrl,
    deviceId: saved.deviceId || defaults.deviceId,
    security: mergeSecurityPolicy(defaults.security, saved.security),
  };
}

/** Throws on the first rule that is broken; an unknown theme is corrected in place. */
export function validateConfig(config: AppConfig): void {
  for (const field of ['supabaseUrl', 'supabaseAnonKey'] as const) {
    if (!config[field]) throw new Error(`Missing required configuration: ${field}`);
  }
  if (!URL.canParse(config.supabaseUrl)) throw new Error('Invalid Supabase URL format');
  if (!['light', 'dark', 'system'].includes(config.theme)) {
    console.warn(`Invalid theme value: ${config.theme}, defaulting to system`);
    config.theme = 'system';
  }
}
