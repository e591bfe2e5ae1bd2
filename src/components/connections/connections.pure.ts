import {
  authConfigKey,
  connectionName,
  curatedToolkitName,
  isConnectedStatus,
} from '@/common/connections/toolkits.pure';
import type { ConnectedAccount, Connection } from '@/common/records/connection';

const word = (status: string | null | undefined) => (status ?? '').trim().toLowerCase();
/** The owner hasn't answered on the other company's page yet. */
export const isWaiting = (status: string | null | undefined) =>
  ['pending', 'initiated'].includes(word(status));

/** How often accounts are read: again and again while a sign-in is open, whoever began it. Agents do so too. */
export const accountsRefreshMs = (accounts: readonly { status?: string | null }[] | null) =>
  accounts?.some(({ status }) => isWaiting(status)) ? 4_000 : undefined;

type Account = Pick<ConnectedAccount, 'id' | 'toolkit' | 'status'>;

/** Sign-ins to an app that were begun and not answered. Each may still be, also after another one was. */
export const waitingIn = (toolkit: string, accounts: readonly Account[]): string[] => {
  const slug = word(authConfigKey(toolkit));
  return accounts.flatMap(({ id, ...one }) =>
    word(one.toolkit) === slug && isWaiting(one.status) ? id : [],
  );
};

/** Those to show: an unanswered sign-in only where its app has nothing else, and then the newest. */
export const accountsToShow = <T extends Account>(accounts: readonly T[]): T[] =>
  accounts.filter((account) => {
    const own = accounts.filter(({ toolkit }) => toolkit === account.toolkit);
    return !isWaiting(account.status) || account === (own.find(({ status }) => !isWaiting(status)) ?? own[0]);
  });

/** "EXPIRED" as a person would write it. */
export function connectionStatusWord(status: string | null | undefined): string {
  const text = word(status).replace(/[_-]+/g, ' ');
  return text ? text[0]!.toUpperCase() + text.slice(1) : 'Unknown';
}

export const slugOf = ({ toolkit, slug }: Pick<Connection, 'toolkit' | 'slug'>) => word(toolkit || slug);

/** The apps that agents can use now, each once. */
export function connectedApps(connections: readonly Connection[]): { slug: string; name: string }[] {
  const apps = new Map<string, string>();
  for (const connection of connections) {
    const slug = slugOf(connection);
    if (!slug || apps.has(slug) || !isConnectedStatus(connection.status)) continue;
    const given = connection.name?.trim();
    const named = given && given.toLowerCase() !== slug ? given : connectionName(slug);
    apps.set(slug, curatedToolkitName(slug) ?? named);
  }
  return [...apps].map(([slug, name]) => ({ slug, name }));
}

/** The accounts in one app, and why nothing can be done there now; null while something can. */
export function accountsIn(toolkit: string, all: readonly Account[]) {
  const slug = word(authConfigKey(toolkit));
  const accounts = all.filter((account) => word(account.toolkit) === slug);
  const has = (fits: (status: string) => boolean) => accounts.some(({ status }) => fits(status));
  const name = connectionName(slug);
  const problem = has(isConnectedStatus)
    ? null
    : has((status) => word(status) === 'expired')
      ? `The sign-in to ${name} has expired. Renew it under Connections.`
      : `${name} isn’t connected to this project. Connect it under Connections.`;
  return { accounts, problem };
}
