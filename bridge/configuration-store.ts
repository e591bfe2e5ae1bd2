import {
  type ConfigurationOwner,
  type DesktopConfiguration,
  DesktopConfigurations,
} from '@/common/records/desktop-configuration';
import { readAs } from '@/common/records/schema';
import { readJsonFile, updateJsonFile } from '@/system/json-file';

/**
 * What the owners of this computer let agents do with it, project by project. It is kept in memory too: every call of
 * an agent is judged by it.
 */
export class ConfigurationStore {
  private constructor(
    private readonly path: string,
    private records: DesktopConfigurations,
  ) {}

  static async open(path: string): Promise<ConfigurationStore> {
    return new ConfigurationStore(path, readAs(DesktopConfigurations, await readJsonFile(path)) ?? {});
  }

  /** Without a known user the project's rules hold all the same: signing out must not lift them. */
  of({ userId, projectId }: Partial<ConfigurationOwner>): DesktopConfiguration {
    if (!projectId) return {};
    const users = userId ? [userId] : Object.keys(this.records);
    for (const user of users) {
      const projects = (Object.hasOwn(this.records, user) && this.records[user]) || {};
      if (Object.hasOwn(projects, projectId)) return projects[projectId] ?? {};
    }
    return {};
  }

  /** Reads, changes and saves as one step, so that two windows never undo each other's change. */
  async change(
    { userId, projectId }: ConfigurationOwner,
    change: (current: DesktopConfiguration) => DesktopConfiguration,
  ): Promise<DesktopConfiguration> {
    if (!userId || !projectId) throw new Error('Sign in and open a project first.');
    this.records = await updateJsonFile(
      this.path,
      () => ({
        ...this.records,
        [userId]: { ...this.records[userId], [projectId]: change(this.of({ userId, projectId })) },
      }),
      { mode: 0o600 },
    );
    return this.of({ userId, projectId });
  }
}
