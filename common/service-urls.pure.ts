export type BackendEnv = 'local' | 'dev' | 'prod';

const ALIASES: Readonly<Record<string, BackendEnv>> = {
  local: 'local',
  localhost: 'local',
  development: 'dev',
  dev: 'dev',
  staging: 'dev',
  prod: 'prod',
  production: 'prod',
};

/** The hosted addresses are settings of the build; without one nothing outside this machine is reached. */
const ENV_BASE_URLS: Readonly<Record<BackendEnv, string>> = {
  local: 'http://localhost:8000',
  dev: process.env.BRIMLET_DEV_CLOUD_URL || 'https://dev-api.brimlet.invalid',
  prod: process.env.BRIMLET_PROD_CLOUD_URL || 'https://api.brimlet.invalid',
};

const HOSTED_WORKFLOWS = process.env.BRIMLET_PROD_WORKFLOW_URL || 'https://workflows.brimlet.invalid';

/** Which deployment of the cloud backend this app talks to. An unknown name gives the production one. */
export function resolveEnv(): BackendEnv {
  const given = process.env.BRIMLET_ENV;
  const name = given?.trim().toLowerCase();
  if (!name) return process.env.NODE_ENV === 'development' ? 'local' : 'prod';
  const env = Object.hasOwn(ALIASES, name) ? ALIASES[name] : undefined;
  if (env) return env;
  console.warn(
    `[api-env] Unknown BRIMLET_ENV "${given}" — expected local | dev | prod. Falling back to prod.`,
  );
  return 'prod';
}

/**
 * Base address of that deployment, without a path. An exact address in `BRIMLET_CORE_API_SERVICE_BASE_URL`
 * outranks it; whoever calls the backend asks for that one first.
 */
export function coreApiBaseUrl(): string {
  return ENV_BASE_URLS[resolveEnv()];
}

/** The service that keeps and runs workflows, without a slash at its end. Read on every call. */
export function workflowServiceUrl(): string {
  const exact = process.env.BRIMLET_WORKFLOW_SERVICE_BASE_URL;
  return (exact || (resolveEnv() === 'prod' ? HOSTED_WORKFLOWS : 'http://localhost:8899')).replace(/\/$/, '');
}

/** The same host for the bridge's WebSocket. */
export function bridgeWsUrl(): string {
  return webSocketUrlOf(coreApiBaseUrl());
}

/** An HTTP address with its scheme turned into the WebSocket scheme of equal security. */
export function webSocketUrlOf(httpUrl: string): string {
  return httpUrl.replace(/^http/i, 'ws');
}
