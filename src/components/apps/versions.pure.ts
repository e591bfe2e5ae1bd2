import { isReadyStatus } from '@/common/apps/deploy-status.pure';
import { SENT_VERSION } from '@/common/apps/source-sync';
import type { AppVersion } from '@/common/records/app-version';
import type { Deployment } from '@/common/records/deployment';

/** The build that shows a version on the test site: only what was seen there can go live. */
export const previewBuildOf = ({ ref, url }: AppVersion, deployments: readonly Deployment[]) =>
  deployments.find(
    (row) =>
      row.environment === 'preview' &&
      isReadyStatus(row.status) &&
      (row.git_sha === ref || Boolean(url && row.url === url)),
  );

/** An agent's turns save versions, too. Only some of them were ever put online. */
export const wasPublished = (version: AppVersion, deployments: readonly Deployment[]): boolean =>
  Boolean(version.deployed || version.url || previewBuildOf(version, deployments));

/**
 * What a version is called: what was written when it was saved, else its number, if it was ever published. The builds may
 * not reach back to it, or not be readable now; that it has an address tells as much.
 */
export function versionTitle({ message = '', url, deployed }: AppVersion, build?: Deployment): string {
  const words = message.trim();
  if (!words.startsWith(SENT_VERSION)) return words || '(no message)';
  if (build?.version) return `Version ${build.version}`;
  return url || deployed ? 'Published' : 'Saved, not published';
}

/** Commits by their first letters, other names whole. */
export const shortRef = (ref: string) => (/^[0-9a-f]{7,}$/i.test(ref) ? ref.slice(0, 7) : ref);
