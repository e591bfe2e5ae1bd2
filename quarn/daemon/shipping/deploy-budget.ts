/**
 * The hosting account takes a limited number of deployments a day, shared by all users. This keeps a double click, a
 * stuck loop or a runaway agent on this computer from using them up. It is a courtesy, not an account: it lives in memory,
 * and the real limit is the cloud's.
 */

const MIN_INTERVAL_MS = 60_000;
const PER_APP_DAILY_CAP = 40;
const DEVICE_DAILY_SOFT_LIMIT = 150;

export interface PublishRequest {
  webAppId: string;
  /** Published to production, else as a preview. */
  prod: boolean;
  /** What is published, as git names the content of a folder: every publish makes a new commit of it. */
  tree?: string;
}

interface BudgetRefusal {
  allow: false;
  code: 'in_flight' | 'too_soon' | 'daily_cap';
  message: string;
  retryAfterSeconds?: number;
}
export type BudgetVerdict = { allow: true; warn?: string } | BudgetRefusal;

interface Clock {
  now(): number;
}

interface AppState {
  /** By environment, what was published last and as which deployment. */
  shipped: Map<boolean, { tree: string; deploymentId?: string }>;
  lastDeployAt: number;
  inFlight: boolean;
  day: string;
  count: number;
}

const apps = new Map<string, AppState>();
const device = { day: '', count: 0 };

/** In UTC, so that a day is one day wherever the computer travels. */
const dayOf = (time: number) => new Date(time).toISOString().slice(0, 10);

function stateOf(webAppId: string, day: string): AppState {
  let state = apps.get(webAppId);
  if (!state) {
    state = { shipped: new Map(), lastDeployAt: Number.NEGATIVE_INFINITY, inFlight: false, day, count: 0 };
    apps.set(webAppId, state);
  }
  if (state.day !== day) Object.assign(state, { day, count: 0 });
  return state;
}

/** Why a publish could not begin now, if it couldn't. */
export function refusalNow(
  { webAppId }: Pick<PublishRequest, 'webAppId'>,
  clock: Clock = Date,
): BudgetRefusal | undefined {
  const now = clock.now();
  const state = stateOf(webAppId, dayOf(now));
  if (state.inFlight) {
    const message =
      'This app is already publishing. Wait for it to finish — the version you have now will be included.';
    return { allow: false, code: 'in_flight', message };
  }
  const wait = MIN_INTERVAL_MS - (now - state.lastDeployAt);
  if (wait > 0) {
    const message = 'You just published this app. Give it a moment before publishing again.';
    return { allow: false, code: 'too_soon', message, retryAfterSeconds: Math.ceil(wait / 1000) };
  }
  if (state.count >= PER_APP_DAILY_CAP) {
    const message = `This app has been published ${PER_APP_DAILY_CAP} times today, which is as many as Brimlet allows in a day. Keep working locally — publishing opens up again tomorrow.`;
    return { allow: false, code: 'daily_cap', message };
  }
  return undefined;
}

/** Admits a publish before any work on it. Whoever is admitted owes one `finish`, however the publish ends. */
export function begin(request: PublishRequest, clock: Clock = Date): BudgetVerdict {
  const refusal = refusalNow(request, clock);
  if (refusal) return refusal;
  const day = dayOf(clock.now());
  stateOf(request.webAppId, day).inFlight = true;
  if (device.day !== day) Object.assign(device, { day, count: 0 });
  return device.count < DEVICE_DAILY_SOFT_LIMIT
    ? { allow: true }
    : {
        allow: true,
        warn: "You've published a lot today — Brimlet may start slowing publishes down.",
      };
}

/** Whether this very content is what was last published to the environment. */
export function isAlreadyDeployed({ webAppId, prod, tree }: PublishRequest): {
  deployed: boolean;
  deploymentId?: string;
} {
  const last = apps.get(webAppId)?.shipped.get(prod);
  return tree && last?.tree === tree
    ? { deployed: true, deploymentId: last.deploymentId }
    : { deployed: false };
}

/** Settles an admitted publish. One that failed costs nothing and can be repeated at once. */
export function finish(
  { webAppId, prod, tree }: PublishRequest,
  { ok, deploymentId }: { ok: boolean; deploymentId?: string },
  clock: Clock = Date,
): void {
  const now = clock.now();
  const state = stateOf(webAppId, dayOf(now));
  state.inFlight = false;
  if (!ok) return;
  state.lastDeployAt = now;
  state.count++;
  device.count++;
  if (tree) state.shipped.set(prod, { tree, deploymentId });
  else state.shipped.delete(prod);
}

/** The same content would now become something else: the variables that apps are built with have changed. */
export function forgetShipped(): void {
  for (const { shipped } of apps.values()) shipped.clear();
}

export function resetDeployBudget(): void {
  apps.clear();
  Object.assign(device, { day: '', count: 0 });
}
