import type { ApiEnvironments } from '@/common/apps/api-calls';
import { firstText } from '@/common/daemon/json.pure';
import { AppList, AppRecord } from '@/common/records/app';
import { getLiveDevServer } from '@/quarn/daemon/apps/dev-servers';
import type { UpstreamLike } from '@/quarn/daemon/cloud/upstream';
import { upstreamPath } from '@/quarn/daemon/server/relay';

type Deployed = Pick<ApiEnvironments, 'preview' | 'production'>;
type Addresses = Pick<AppRecord, 'previewDeploymentUrl' | 'productionDeploymentUrl' | 'productionUrl'>;

const sameAddress = (address: string) => address.replace(/\/+$/, '').toLowerCase();

/**
 * Where an app is published. A public address alone proves nothing: it is there before anything answers at it. And one
 * deployment can't be both the test site and the live one, although some answers of the cloud name it twice.
 */
export function deploymentUrlsFor(app: Addresses): Deployed {
  const preview = firstText(app.previewDeploymentUrl) ?? null;
  const deployed = firstText(app.productionDeploymentUrl);
  const isLive = deployed && !(preview && sameAddress(deployed) === sameAddress(preview));
  return { preview, production: isLive ? (firstText(app.productionUrl) ?? deployed) : null };
}

/** Where an app can be called now. */
export async function environmentsFor(
  upstream: UpstreamLike,
  appId: string,
  projectId?: string,
): Promise<ApiEnvironments> {
  const [server, app] = await Promise.all([
    getLiveDevServer(appId),
    projectId
      ? upstream
          .call({ path: '/apps', query: { project: projectId }, reads: AppList })
          .then(({ data: apps }) => apps?.find(({ id }) => id === appId))
      : upstream.call({ path: upstreamPath('apps', appId), reads: AppRecord }).then(({ data }) => data),
  ]);
  return { local: server?.url ?? null, ...(app ? deploymentUrlsFor(app) : NOWHERE) };
}

const NOWHERE: Deployed = { preview: null, production: null };
