import type { PendingApproval } from '@/common/channels/quarn';
import { redact } from './redact.pure';
import type { Autonomy } from './types';

type Risk = PendingApproval['risk'];

interface ActionMeta {
  risk: Risk;
  /** Whether the owner can take it back. A secret once shown is out; a rotated key ends at once. */
  reversible: PendingApproval['reversible'];
  destinationLabel?: string;
  /** Asked for even when the run may otherwise act by itself. */
  neverAuto?: true;
}

/** What each gated action costs when it was a mistake. */
const ACTION_META = {
  'deploy.prod': { risk: 'high', reversible: 'unknown', destinationLabel: 'Production', neverAuto: true },
  'publish.subdomain': { risk: 'medium', reversible: true },
  'domain.set': { risk: 'medium', reversible: true },
  'domain.primary': { risk: 'medium', reversible: true },
  'domain.remove': { risk: 'high', reversible: true },
  'env.get': { risk: 'high', reversible: false },
  'db.connectionString': { risk: 'high', reversible: false },
  'env.delete': { risk: 'high', reversible: false },
  'db.delete': { risk: 'high', reversible: false, neverAuto: true },
  // Migrations do this all the time, and the hosted database keeps the history behind them.
  'db.query.destructive': { risk: 'high', reversible: false },
  'db.credential.rotate': { risk: 'high', reversible: false },
  'db.password.reset': { risk: 'high', reversible: false },
  'key.rotate': { risk: 'high', reversible: false },
  'payment.enable': { risk: 'high', reversible: true },
  'payment.live': { risk: 'high', reversible: 'unknown', neverAuto: true },
  'skills.install': { risk: 'high', reversible: false },
  'neon.bucket.delete': { risk: 'high', reversible: false, neverAuto: true },
  'neon.object.delete': { risk: 'medium', reversible: false },
  'neon.function.delete': { risk: 'medium', reversible: false },
} as const satisfies Record<string, ActionMeta>;

const metaByAction = new Map<string, ActionMeta>(Object.entries(ACTION_META));

export const GATED_ACTIONS: ReadonlySet<string> = new Set(metaByAction.keys());
export const NEVER_AUTO: ReadonlySet<string> = new Set(
  [...metaByAction].filter(([, meta]) => meta.neverAuto).map(([action]) => action),
);

/** How an action is presented. One that nobody described is never shown as safe. */
export function actionMeta(action: string): Omit<ActionMeta, 'neverAuto'> {
  const { risk, reversible, destinationLabel } = metaByAction.get(action) ?? {
    risk: 'high',
    reversible: 'unknown',
  };
  return { risk, reversible, ...(destinationLabel && { destinationLabel }) };
}

/** Whether the owner must be asked. `autonomy` is the calling run's, absent for a caller that is no run. */
export function requiresInteractiveApproval(
  required: boolean,
  autonomy?: Autonomy,
  action?: string,
): boolean {
  if (!required) return false;
  return (action !== undefined && NEVER_AUTO.has(action)) || autonomy !== 'auto';
}

/**
 * Whether a run goes on although nobody may be watching: one that was started from the board or by a schedule. That it
 * may go on by itself doesn't mean that somebody has seen what it does.
 */
export const isUnattended = ({ origin }: { origin?: string }): boolean =>
  origin === 'board-dispatch' || origin === 'schedule';

export function isGated(action: string, autonomy?: Autonomy): boolean {
  return requiresInteractiveApproval(GATED_ACTIONS.has(action), autonomy, action);
}

const MAX_PREVIEW_TEXT = 200;
const SECRET_LOOKING =
  /token|secret|passw|pwd|credential|authorization|cookie|(?:api|private|access|signing)[\s_-]?key|connection[\s_-]?string|database[\s_-]?url|dsn/i;

const looksSecret = (key: string) => SECRET_LOOKING.test(key);

/**
 * What pages may show of an action's values. A secret is named and hidden, and nothing nested is walked:
 * that is where a connection string would hide.
 */
export function sanitizePreview(details?: Record<string, unknown>): Record<string, unknown> | undefined {
  const preview: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(details ?? {})) {
    if (looksSecret(key)) preview[key] = '[hidden]';
    else if (value === null || value === undefined) continue;
    else if (typeof value === 'string') preview[key] = cut(redact(value));
    else if (typeof value === 'number' || typeof value === 'boolean') preview[key] = value;
    else preview[key] = Array.isArray(value) ? `[${value.length} items]` : '[object]';
  }
  return Object.keys(preview).length > 0 ? preview : undefined;
}

const cut = (text: string) => (text.length > MAX_PREVIEW_TEXT ? `${text.slice(0, MAX_PREVIEW_TEXT)}…` : text);
