import { ENVIRONMENTS, type VariableEnvironment, type VariableRow } from './rows';
import type { Store } from './store';
import { mintSecret } from './tokens';

/** Environment variables of an app, one value for each of its environments. */

/** The keys that the product mints and replaces itself. */
export const MANAGED_KEYS: Record<string, { label: string; prefix: string }> = {
  BRIMLET_APP_KEY: { label: 'App key', prefix: 'brm_run_' },
  CRON_SECRET: { label: 'Job secret', prefix: 'brc_' },
};

export const findVariable = (store: Store, app: string, key: string) =>
  store.first('variable', { under: app, where: { key } });

export function setVariable(
  store: Store,
  app: string,
  key: string,
  value: string,
  more: { targets?: readonly VariableEnvironment[]; isSecret?: boolean; description?: string | null } = {},
): VariableRow {
  const old = findVariable(store, app, key);
  const sent = Object.fromEntries((more.targets ?? ENVIRONMENTS).map((target) => [target, value]));
  const fields = {
    key,
    values: { ...old?.values, ...sent },
    is_secret: more.isSecret ?? old?.is_secret ?? false,
    description: more.description ?? old?.description ?? null,
  };
  if (old) return store.change('variable', old.id, fields);
  return store.insert('variable', app, { ...fields, rotated_at: null });
}

/** A fresh value for a key of ours; the old one stops working at once. */
export function rotateKey(
  store: Store,
  app: string,
  key: string,
  targets?: readonly VariableEnvironment[],
): VariableRow {
  const value = mintSecret(MANAGED_KEYS[key]!.prefix);
  const changed = setVariable(store, app, key, value, { targets, isSecret: true });
  return store.change('variable', changed.id, { rotated_at: store.now() });
}

export function writeDefaults(store: Store, app: string, url: string, database: string | null): void {
  for (const [key, { prefix }] of Object.entries(MANAGED_KEYS))
    setVariable(store, app, key, mintSecret(prefix), { isSecret: true });
  setVariable(store, app, 'BRIMLET_API_URL', url);
  if (database) setVariable(store, app, 'DATABASE_URL', database, { isSecret: true });
}

/** What an app gets to see in one environment. */
export function environmentOf(
  store: Store,
  app: string,
  environment: VariableEnvironment,
): Record<string, string> {
  const entries = store.list('variable', { under: app }).flatMap(({ key, values }) => {
    const value = values[environment];
    return value === undefined ? [] : [[key, value] as const];
  });
  return Object.fromEntries(entries);
}

/** Enough of a secret to recognise it by. */
export function mask(value: string): string {
  if (value.length <= 4) return '••••';
  const bullets = Math.min(Math.max(value.length - 4, 4), 8);
  return `${value.slice(0, 2)}${'•'.repeat(bullets)}${value.slice(-2)}`;
}
