import { registerSecret, SENSITIVE_KEY } from '@/quarn/daemon/server/redact.pure';
import { upstreamPath } from '@/quarn/daemon/server/relay';
import type { UpstreamLike } from '@/quarn/daemon/server/upstream';
import { type EnvUpdate, writeAppEnv } from './env-file';

export interface EnvSyncOptions {
  upstream: UpstreamLike;
  projectId: string;
  webAppId: string;
  localPath: string;
  framework?: string | null;
  /** Also what is set on this computer already. */
  overwrite?: boolean;
}

export type EnvSyncResult = { ok: true; pulled: number; skipped: string[] } | { ok: false };

interface CloudValue {
  value?: string | null;
  previewValue?: string | null;
  hasPreviewOverride?: boolean;
}

/**
 * Copies the app's settings in the cloud into its folder, so that it runs here without another step. The values only reach
 * the owner's own file, so nobody is asked. Also when there are none the file is made: it says that this was done.
 */
export async function syncCloudEnvToLocal(options: EnvSyncOptions): Promise<EnvSyncResult> {
  const { upstream, projectId, webAppId, localPath, framework, overwrite = false } = options;
  const read = (...key: string[]) =>
    upstream.call({ path: upstreamPath('projects', projectId, 'env', ...key), query: { webAppId } });
  try {
    const listed = await read();
    if (!listed.ok) return { ok: false };
    const updates: EnvUpdate[] = [];
    const keys = Array.isArray(listed.data) ? (listed.data as { key: string }[]) : [];
    for (const { key } of keys) {
      const { ok, data } = await read(key);
      if (!ok || !data) continue;
      const { value, previewValue, hasPreviewOverride } = data as CloudValue;
      updates.push({ key, value: (hasPreviewOverride ? (previewValue ?? value) : value) ?? '' });
    }
    // The cloud went away. An empty file would say for good that there is nothing.
    if (keys.length > 0 && updates.length === 0) return { ok: false };
    protectSecrets(updates);
    const { written, skipped } = writeAppEnv(localPath, updates, { framework, skipExisting: !overwrite });
    return { ok: true, pulled: written, skipped };
  } catch {
    return { ok: false };
  }
}

/** Keeps secrets out of all that is told of an agent's work. Other values may stand in every path, as a project's id does. */
export function protectSecrets(variables: readonly EnvUpdate[]): void {
  for (const { key, value } of variables) if (SENSITIVE_KEY.test(key)) registerSecret(value);
}
