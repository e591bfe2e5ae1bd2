import type { PendingApproval } from '@/common/channels/quarn';

interface GatedAction {
  /** What it costs when it was a mistake. */
  risk: PendingApproval['risk'];
  /** Whether the owner can take it back. A secret once shown is out; a rotated key ends at once. */
  reversible: PendingApproval['reversible'];
  /** Whether a run that may otherwise act by itself does this, too, without asking. */
  auto: boolean;
  /** What the owner reads above the question; null for words made of its id. */
  title: string | null;
  /** Its name in the list of all that asks, where those words don't say it. */
  listed?: string;
  /** Where it lands, when that is always the same. */
  destinationLabel?: string;
}

/** What the daemon does only once the owner has allowed it. A route can name no other action. */
export const GATED_ACTIONS = {
  'deploy.prod': {
    risk: 'high',
    reversible: 'unknown',
    auto: false,
    title: 'Deploy to production',
    destinationLabel: 'Production',
  },
  'publish.subdomain': { risk: 'medium', reversible: true, auto: true, title: 'Publish to a public address' },
  'domain.set': { risk: 'medium', reversible: true, auto: true, title: 'Point a domain at this app' },
  'domain.primary': { risk: 'medium', reversible: true, auto: true, title: 'Make this the primary domain' },
  'domain.remove': { risk: 'high', reversible: true, auto: true, title: 'Remove a domain' },
  'env.get': { risk: 'high', reversible: false, auto: true, title: 'Reveal an environment value' },
  'env.delete': { risk: 'high', reversible: false, auto: true, title: 'Delete an environment variable' },
  'db.connectionString': {
    risk: 'high',
    reversible: false,
    auto: true,
    title: 'Reveal the database connection string',
  },
  'db.delete': { risk: 'high', reversible: false, auto: false, title: 'Delete a database' },
  // Migrations do this all the time, and the hosted database keeps the history behind them.
  'db.query.destructive': {
    risk: 'high',
    reversible: false,
    auto: true,
    title: 'Run a query that changes or removes data',
  },
  'db.credential.rotate': {
    risk: 'high',
    reversible: false,
    auto: true,
    title: 'Rotate database credentials',
  },
  'db.password.reset': { risk: 'high', reversible: false, auto: true, title: 'Reset a database password' },
  'key.rotate': { risk: 'high', reversible: false, auto: true, title: null, listed: 'Replace an access key' },
  'payment.enable': { risk: 'high', reversible: true, auto: true, title: 'Turn on payments' },
  'payment.live': { risk: 'high', reversible: 'unknown', auto: false, title: 'Switch payments to live mode' },
  'skills.install': { risk: 'high', reversible: false, auto: true, title: null, listed: 'Install a skill' },
  'neon.bucket.delete': {
    risk: 'high',
    reversible: false,
    auto: false,
    title: null,
    listed: 'Delete a storage bucket',
  },
  'neon.object.delete': {
    risk: 'medium',
    reversible: false,
    auto: true,
    title: null,
    listed: 'Delete a stored file',
  },
  'neon.function.delete': {
    risk: 'medium',
    reversible: false,
    auto: true,
    title: null,
    listed: 'Delete a cloud function',
  },
} as const satisfies Record<string, GatedAction>;

export type GatedActionId = keyof typeof GATED_ACTIONS;

const actions: ReadonlyMap<string, GatedAction> = new Map(Object.entries(GATED_ACTIONS));

/** The record of an action; nothing for the tools of this computer, which ask by rules of their own. */
export const gatedAction = (action: string): GatedAction | undefined => actions.get(action);
