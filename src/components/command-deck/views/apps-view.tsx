/*
 * Shows the apps it is given in one of four states: a spinner, an error with a retry, an
 * invitation to build something, or the list. The checks run in that order and the first that fits
 * wins. Nothing is fetched or kept here; the caller supplies the apps, the loading flag and the
 * handlers. In the list, a click on an app's text goes to onOpen, while the extra button opens the
 * running address in the browser.
 */
import { ExternalLink } from 'lucide-react';
import type { ConsoleApp } from '@/common/daemon/console';
import { AppThumb } from '@/src/components/common/app-thumb';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, EmptyState, ErrorNote, IconButton, Spinner } from '@/src/components/kit';
import { ViewHeading } from './view-heading';

/**
 * A running server outranks an agent, so an app that has both reads as running. A port of 0 or
 * none is shown as a dash.
 */
function statusOf({ server, agent }: ConsoleApp): string {
  if (server) return `Running on port ${server.port || '—'}`;
  return agent ? 'An agent is working on it' : 'Not running';
}

/** The project's apps, as they run on this computer. */
export function DeckAppsView({
  apps,
  loading,
  onRetry,
  onOpen,
  onOpenInApp,
}: {
  /**
   * The order matters: only the first app gets its address passed to the thumbnail.
   */
  apps: readonly ConsoleApp[];
  /**
   * Has an effect only while the list is empty, so reading again doesn't replace apps already on
   * screen with a spinner.
   */
  loading: boolean;
  /** Given while they can’t be read. */
  onRetry?: () => void;
  onOpen: (app: ConsoleApp) => void;
  /** Opens where all apps are kept. */
  onOpenInApp: () => void;
}) {
  if (loading && apps.length === 0) return <Spinner label="Looking for your apps…" />;
  // The handler itself is the sign of failure. While it is passed the note replaces the list, even
  // if apps are on hand, so a caller must drop it once reading works again.
  if (onRetry) return <ErrorNote reason="Your apps can’t be read at the moment." onRetry={onRetry} />;
  // Comes after the two checks above, so that “No apps yet.” isn't said while the answer is
  // pending or has failed.
  if (apps.length === 0) {
    return (
      <EmptyState
        title="No apps yet."
        action={
          <Button size="sm" variant="outline" onClick={onOpenInApp}>
            Open apps in Brimlet ↗
          </Button>
        }
      >
        Ask the team to build an app. Its preview will appear here.
      </EmptyState>
    );
  }
  return (
    <div className="space-y-4">
      <ViewHeading title="Apps" detail="What runs on this computer, and who is on it." />
      <ul className="space-y-2">
        {apps.map((app, index) => {
          // A server may be there without a url: the status line then says running, but there is
          // no browser button and no address for the thumbnail.
          const { appId, name, type, server } = app;
          return (
            <li key={appId} className="flex items-center gap-3 rounded-lg border p-2.5">
              {/* One running app is a look; a column of them would be a load on the computer. */}
              <AppThumb
                address={index === 0 ? server?.url : null}
                name={name}
                type={type}
                className="h-17.5 w-28"
              />
              <button
                type="button"
                onClick={() => onOpen(app)}
                className="bm-focus min-w-0 flex-1 rounded-sm text-left"
              >
                <span className="block truncate font-medium text-base">{name || 'Untitled app'}</span>
                <span className="block truncate text-muted-foreground">{statusOf(app)}</span>
              </button>
              {server?.url ? (
                <IconButton
                  size="sm"
                  label={`Open ${name || 'app'} in your browser`}
                  title="Open the running app in your browser"
                  onClick={() => openExternalUrl(server.url)}
                >
                  <ExternalLink />
                </IconButton>
              ) : null}
            </li>
          );
        })}
      </ul>
      <Button size="sm" variant="link" onClick={onOpenInApp}>
        Manage apps in Brimlet ↗
      </Button>
    </div>
  );
}
