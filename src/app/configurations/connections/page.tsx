/*
 * Serves the connections page at `/configurations/connections`, without passing it any props.
 */
import { ConnectionsPage } from '@/src/components/connections/connections-page';

export default function Page() {
  return <ConnectionsPage />;
}
