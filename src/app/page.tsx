/*
 * Serves the entry page at the root address, without any props.
 */
import { EntryPage } from '@/src/components/auth/entry-page';

export default function Page() {
  return <EntryPage />;
}
