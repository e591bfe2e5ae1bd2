import { connectionName, curatedToolkitName, isConnectedStatus } from '@/common/connections/toolkits.pure';
import type { Connection } from '@/common/records/connection';

const word = (status: string | null | undefined) => (status ?? '').trim().toLowerCase();
/** The owner hasn't answered on the other company's page yet. */
export const isWaiting = (status: string | null | undefined) =>
  ['pending', 'initiated'].includes(word(status));

/** How often accounts are read: again and again while a sign-in is open, whoever began it. Agents do so too. */
export const accountsRefreshMs = (accounts: readonly { status?: string | null }[] | null) =>
  accounts?.some(({ status }) => isWaiting(status)) ? 4_000 : undefined;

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
