/*
 * Posts product events from the browser to PostHog. The track functions all end in `send`, which
 * adds the remembered user id, while `identifyUser` and `resetAnalytics` change that id for the
 * events that follow.
 */
import { currentUserId, rememberUser } from './analytics-user';

/**
 * Product analytics. Nothing is sent, stored or loaded unless the build names a key; without one every
 * call here does nothing.
 */
const KEY = process.env.NEXT_PUBLIC_POSTHOG_KEY;
/**
 * `||` also replaces an empty variable with the default host.
 */
const HOST = process.env.NEXT_PUBLIC_POSTHOG_HOST || 'https://us.i.posthog.com';

type Properties = Record<string, unknown>;

function send(event: string, properties: Properties = {}): void {
  // Must come before `currentUserId`, which stores a new id when it finds none.
  if (!KEY || typeof window === 'undefined') return;
  const body = JSON.stringify({
    api_key: KEY,
    event,
    distinct_id: currentUserId(),
    properties,
    timestamp: new Date().toISOString(),
  });
  // `keepalive` lets the request outlast the page. Nobody waits for it, and a failed one is
  // dropped silently.
  fetch(`${HOST}/i/v0/e/`, { method: 'POST', body, keepalive: true }).catch(() => {});
}

export function track(event: string, properties?: Properties): void {
  send(event, properties);
}

export function identifyUser(
  id: string,
  properties: {
    email?: string;
    name?: string;
    auth_provider?: string;
    created_at?: string;
    organization_id?: string;
    project_id?: string;
    platform?: string;
  },
): void {
  // `send` checks the key too, but without this line the id would still be stored.
  if (!KEY) return;
  // Comes first so that `$identify` already carries the new id.
  rememberUser(id);
  send('$identify', { $set: properties });
}

export function resetAnalytics(): void {
  // Once no id is remembered, the next event draws a new random one.
  if (KEY) rememberUser(null);
}

export const trackIntentStarted = (properties?: Properties) => send('intent_started', properties);
export const trackContinueOpened = (properties?: Properties) => send('continue_opened', properties);
export const trackTaskCreated = (properties?: Properties) => send('task_created', properties);
export const trackTaskCompleted = (properties?: Properties) => send('task_completed', properties);
export const trackTaskFailed = (properties?: Properties) => send('task_failed', properties);
export const trackUserSignedIn = (properties?: Properties) => send('user_signed_in', properties);
export const trackUserSignedUp = (properties?: Properties) => send('user_signed_up', properties);
export const trackUserSignedOut = () => send('user_signed_out');
