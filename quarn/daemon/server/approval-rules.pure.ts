import type { PendingApproval } from '@/common/channels/quarn';
import { gatedAction } from '@/common/daemon/gated-actions.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import { redact } from './redact.pure';

/** How far a run goes on without its owner. */
export type Autonomy = 'auto' | 'ask' | 'plan';

/** How an action is presented. One that nobody described is never shown as safe. */
export function actionMeta(
  action: string,
): Pick<PendingApproval, 'risk' | 'reversible' | 'destinationLabel'> {
  const { risk = 'high', reversible = 'unknown', destinationLabel } = gatedAction(action) ?? {};
  return { risk, reversible, ...(destinationLabel && { destinationLabel }) };
}

/** Whether the owner must be asked. `autonomy` is the calling run's, absent for a caller that is no run. */
export function requiresInteractiveApproval(
  required: boolean,
  autonomy?: Autonomy,
  action?: string,
): boolean {
  if (!required) return false;
  return autonomy !== 'auto' || (action !== undefined && gatedAction(action)?.auto === false);
}

/**
 * Whether a run goes on although nobody may be watching: one that was started from the board or by a schedule. That it
 * may go on by itself doesn't mean that somebody has seen what it does.
 */
export const isUnattended = ({ origin }: { origin?: string }): boolean =>
  origin === 'board-dispatch' || origin === 'schedule';

export function isGated(action: string, autonomy?: Autonomy): boolean {
  return requiresInteractiveApproval(gatedAction(action) !== undefined, autonomy, action);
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

/** Whether pages would get only the beginning of a value. */
export const isCutInPreview = (key: string, value: unknown): value is string =>
  typeof value === 'string' && value.length > MAX_PREVIEW_TEXT && !looksSecret(key);

const cut = (text: string) =>
  text.length > MAX_PREVIEW_TEXT ? `${beginningOf(text, MAX_PREVIEW_TEXT)}…` : text;
