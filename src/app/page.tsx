import type { Metadata } from 'next';
import { cookies } from 'next/headers';
import { SESSION_COOKIE } from '@/src/auth/cookie';
import { EntryPage } from '@/src/components/auth/entry-page';

export const metadata: Metadata = { title: 'Brimlet' };

export default async function Page() {
  const jar = await cookies();
  return <EntryPage storedSession={jar.has(SESSION_COOKIE) || jar.has(`${SESSION_COOKIE}.0`)} />;
}
