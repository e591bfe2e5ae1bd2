import { existsSync, unwatchFile, watchFile } from 'node:fs';
import { rm } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { getDefaultBridgeConfig } from '@/bridge/bridge-config';
import { coreApiBaseUrl } from '@/common/service-urls.pure';
import { app } from '@/desktop/runtime';
import { readJsonFile, writeJsonFile } from '@/system/json-file';
import { isInside } from '@/system/safe-path';
import { serialQueue } from '@/system/serial-queue';
import { type AppConfig, mergeConfig, validateConfig } from './config-merge.pure';

const WATCH_INTERVAL_MS = 1_000;

/** Owns the configuration file: read once, kept in memory, written whole with every change. */
export class ConfigManager {
  private static instance: ConfigManager | undefined;
  private readonly paths = configPaths();
  private readonly oneAtATime = serialQueue();
  private config: AppConfig | undefined;

  static getInstance(): ConfigManager {
    ConfigManager.instance ??= new ConfigManager();
    return ConfigManager.instance;
  }

  /** What is in memory right now: nothing before the first load. */
  get cached(): AppConfig | undefined {
    return this.config;
  }

  getConfigPaths(): { user: string; template: string } {
    return { ...this.paths };
  }

  loadConfig(): Promise<AppConfig> {
    return this.oneAtATime('config', () => this.load());
  }

  async getConfig(): Promise<AppConfig> {
    return this.config ?? this.loadConfig();
  }

  /** A record given here (`bridge`, `commandDeck`) replaces the stored one whole. */
  async updateConfig(updates: Partial<AppConfig>): Promise<AppConfig> {
    await this.saveUserConfig(updates);
    return this.config!;
  }

  saveUserConfig(changes: Partial<AppConfig>): Promise<void> {
    return this.oneAtATime('config', async () => this.save({ ...(await this.load()), ...changes }));
  }

  /** The owner's settings go. The computer stays the one that the cloud knows. */
  resetConfig(): Promise<AppConfig> {
    return this.oneAtATime('config', async () => {
      try {
        const { deviceId } = (await this.load()).bridge;
        await rm(this.paths.user, { force: true });
        this.config = undefined;
        const fresh = await this.load();
        await this.save({ ...fresh, bridge: { ...fresh.bridge, deviceId } });
        return this.config!;
      } catch (error) {
        console.error('Failed to reset configuration:', error);
        throw new Error(`Configuration reset failed: ${messageOf(error)}`);
      }
    });
  }

  /** Tells of every change of the file, also of our own. Without a file there is nothing to watch. */
  watchConfig(callback: (config: AppConfig) => void): void {
    if (!existsSync(this.paths.user)) return;
    watchFile(this.paths.user, { interval: WATCH_INTERVAL_MS, persistent: false }, async () => {
      try {
        callback(
          await this.oneAtATime('config', () => {
            this.config = undefined;
            return this.load();
          }),
        );
      } catch (error) {
        console.error('Error reloading configuration:', error);
      }
    });
  }

  unwatchConfig(): void {
    unwatchFile(this.paths.user);
  }

  private async load(): Promise<AppConfig> {
    if (this.config) return this.config;
    try {
      const [template, user] = await Promise.all([
        read(this.paths.template, 'template'),
        read(this.paths.user, 'user'),
      ]);
      const isFirst = !existsSync(this.paths.user);
      this.config = mergeConfig(defaults(), template, user);
      validateConfig(this.config);
      if (isFirst) await this.save(this.config);
      return this.config;
    } catch (error) {
      console.error('Failed to load configuration:', error);
      throw new Error(`Configuration loading failed: ${messageOf(error)}`);
    }
  }

  private async save(config: AppConfig): Promise<void> {
    try {
      // Holds the token of the cloud connection: for this user's eyes only.
      await writeJsonFile(this.paths.user, config, { mode: 0o600 });
      this.config = config;
      console.log('Configuration saved successfully');
    } catch (error) {
      console.error('Failed to save user configuration:', error);
      throw new Error(`Configuration save failed: ${messageOf(error)}`);
    }
  }
}

export const configManager = ConfigManager.getInstance();

function configPaths() {
  const file = isDevelopment() ? 'brimlet-config.development.json' : 'brimlet-config.json';
  return {
    user: join(app.getPath('userData'), file),
    template: app.isPackaged
      ? join(process.resourcesPath, 'config', 'config.template.json')
      : join(app.getAppPath(), 'resources', 'config-template.json'),
  };
}

function defaults(): AppConfig {
  const coreApi = process.env.BRIMLET_CORE_API_SERVICE_BASE_URL || coreApiBaseUrl();
  return {
    supabaseUrl: process.env.SUPABASE_URL || coreApi,
    supabaseAnonKey: process.env.SUPABASE_ANON_KEY || '',
    appName: 'Brimlet AI Agent',
    version: app.getVersion(),
    theme: 'system',
    autoUpdates: true,
    debugMode: isDevelopment(),
    bridge: getDefaultBridgeConfig(ownFolders()),
  };
}

const OWN_FOLDERS = [
  ['documents', 'Documents'],
  ['desktop', 'Desktop'],
  ['downloads', 'Downloads'],
] as const;

/** Where people keep their files. The system knows: it may speak another language, or keep them in a folder that is synced. */
const ownFolders = () =>
  OWN_FOLDERS.map(([name, usual]) => {
    try {
      const folder = app.getPath(name);
      // For a folder that it doesn't have, Linux names the home folder. That would open everything.
      if (!isInside(folder, homedir())) return folder;
    } catch {
      // Windows has no answer where the folder is gone.
    }
    return join(homedir(), usual);
  });

/** A file that can't be read counts as empty; it is set aside before it is written again. */
async function read(path: string, which: string): Promise<Record<string, unknown>> {
  const value = await readJsonFile(path);
  if (value !== null && typeof value === 'object' && !Array.isArray(value)) {
    return value as Record<string, unknown>;
  }
  if (existsSync(path))
    console.warn(`Could not load ${which} configuration: ${path} is not readable as JSON`);
  return {};
}

function isDevelopment(): boolean {
  return process.env.NODE_ENV === 'development';
}

function messageOf(error: unknown): string {
  return (error instanceof Error && error.message) || 'Unknown error';
}
