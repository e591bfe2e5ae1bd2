/*
 * Serves the collaboration workspace at `/collab`, without reading the address's query.
 */
import { CollabWorkspace } from '@/src/components/collab/collab-workspace';

export default function Page() {
  return <CollabWorkspace />;
}
