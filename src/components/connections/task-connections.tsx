'use client';

import { Plus } from 'lucide-react';
import { useState } from 'react';
import { to } from '@/common/daemon/routes';
import { ConnectionList } from '@/common/records/connection';
import { IconButton, Modal, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { CloudConnectionsPanel } from './cloud-connections-panel';
import { ConnectionMark } from './connection-mark';
import { connectedApps } from './connections.pure';

/**
 * Marks drawn before the rest is only counted: with seven apps there are five marks and "+2".
 */
const SHOWN = 5;

/** The apps that agents of the project can work in, and the way to connect more. */
export function TaskConnections({ projectId, disabled }: { projectId?: string; disabled?: boolean }) {
  // Without a project there is no path to read. The same goes for the dialog, which opens only
  // when there is a `projectId`.
  const { data, loading, reload } = useQuarnFetch(
    projectId && to('/projects/:projectId/integrations', { projectId }),
    {
      reads: ConnectionList,
    },
  );
  const [open, setOpen] = useState(false);
  // Holds usable apps, each once, so two Gmail accounts count as one and an expired one not at
  // all. Before an answer has come the list is empty, which is why the spinner is asked for first
  // below.
  const apps = connectedApps(data ?? []);
  // Tells the full number, also when fewer marks are drawn or some are cut off. It is both the
  // tooltip and the accessible name, since the button holds little text of its own.
  const words = `${apps.length} connected ${apps.length === 1 ? 'app' : 'apps'}. Open app connections.`;
  const more = 'Connect or manage apps';
  return (
    <>
      <IconButton
        size="tool"
        className="rounded-full"
        disabled={disabled}
        label={more}
        onClick={() => setOpen(true)}
      >
        <Plus aria-hidden="true" />
      </IconButton>
      {loading ? (
        <span role="status" aria-label="Checking connected apps" className="px-1.5">
          <Spinner />
        </span>
      ) : apps.length > 0 ? (
        <button
          type="button"
          disabled={disabled}
          title={words}
          aria-label={words}
          onClick={() => setOpen(true)}
          // Where room is short, the last marks give way.
          className="bm-focus flex h-6 min-w-8 shrink-[9] flex-wrap items-center gap-x-1 gap-y-2 overflow-hidden rounded-full border px-2 py-1 text-muted-foreground text-xs hover:bg-accent disabled:opacity-50"
        >
          {apps.slice(0, SHOWN).map((app) => (
            <ConnectionMark key={app.slug} connection={app} size={14} />
          ))}
          {apps.length > SHOWN ? `+${apps.length - SHOWN}` : null}
        </button>
      ) : null}
      {open && projectId ? (
        <Modal
          width="wide"
          title="Connect an app"
          onClose={() => {
            setOpen(false);
            // Accounts may have been connected or removed in the panel, so the list is read again
            // on closing; otherwise the marks could stay as they were.
            reload();
          }}
        >
          <CloudConnectionsPanel projectId={projectId} />
        </Modal>
      ) : null}
    </>
  );
}
