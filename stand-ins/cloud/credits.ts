import type { Row } from './rows';
import type { Store } from './store';

/** Prepaid credit of an organization. One credit is one US cent, without a mark-up. */

export const creditsOf = (usd: number) => Math.round(usd * 100 * 1e6) / 1e6;

export function balanceOf(store: Store, organization: string): number {
  const latest = store.first('credit_entry', { under: organization, order: 'newest' });
  return Number(latest?.balance ?? 0);
}

export interface Charge {
  /** Names the charge: sending it again takes nothing. */
  turn_id: string;
  surface: string;
  model: string;
  costUsd: number;
  task_id: string | null;
  project_id: string;
  remark: string;
  measured: Record<string, unknown>;
}

/** Takes what a turn cost, or as much as there is, and notes what was used. */
export function settleCharge(store: Store, organization: string, charge: Charge): Row {
  const { turn_id, costUsd, remark, measured, ...usage } = charge;
  const known = store.first('usage', { under: organization, where: { turn_id } });
  if (known) return known;
  const cost = creditsOf(costUsd);
  const available = balanceOf(store, organization);
  const creditsSpent = Math.min(cost, available);
  store.insert('credit_entry', organization, {
    type: 'charge',
    credit_amount: creditsSpent,
    balance: Math.round((available - creditsSpent) * 1e6) / 1e6,
    remark,
    task_id: charge.task_id,
    status: creditsSpent < cost ? 'insufficient_credit' : 'settled',
  });
  return store.insert('usage', organization, { ...usage, turn_id, creditsSpent, ...measured });
}
