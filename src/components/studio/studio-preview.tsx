'use client';

import { AppWindow, ExternalLink, Play, RotateCw, Square } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { AppFolder } from '@/common/apps/app-folder';
import type { AppRecord } from '@/common/apps/app-record';
import { resolveAppIframeUrl } from '@/common/apps/app-types.pure';
import { openExternalUrl } from '@/src/components/common/open-links';
import {
  Button,
  cn,
  EmptyState,
  ErrorNote,
  IconButton,
  Mono,
  SegmentedTabs,
  Spinner,
} from '@/src/components/kit';
import { framedAddress } from './preview-address.pure';
import { PreviewFrame } from './preview-frame';
import type { ArrivingCode } from './use-app-folder';
import { useDevServer } from './use-dev-server';

/**
 * Shows the app in a frame, from its local development server or from its production address, with
 * tools to reload it, open it in the browser and stop it. StudioPreview works out one address from
 * the chosen environment and the state of useDevServer. If there is none, NotRunning takes the
 * place of the frame and offers to start the app, or tells why there is nothing to run yet. Both
 * use the same dev object, so a start made in NotRunning leads back to the frame as soon as the
 * server has an address.
 */
type Environment = 'preview' | 'production';

/**
 * The const assertion keeps the values as literals, so that the tabs can hand them to
 * setEnvironment as an Environment.
 */
const ENVIRONMENTS = [
  { value: 'preview', label: 'Preview' },
  { value: 'production', label: 'Production' },
] as const;

/** The app itself: as it runs on this computer, or as it is online. */
export function StudioPreview({
  projectId,
  app,
  folder,
  code,
  working,
}: {
  projectId: string;
  app: AppRecord;
  /**
   * Null is treated like a folder without source: there is nothing to run yet.
   */
  folder: AppFolder | null;
  code: ArrivingCode;
  /** An agent changes the app now. */
  working: boolean;
}) {
  const dev = useDevServer(projectId, app);
  const [environment, setEnvironment] = useState<Environment>('preview');
  // Counts reloads and serves only as part of the frame's key. Going from 0 to 1 changes the key,
  // so React throws the frame away and mounts a new one at the same address.
  const [shows, setShows] = useState(0);
  // Asked for whichever environment is chosen, because it also decides whether the tabs appear.
  const online = resolveAppIframeUrl(app, 'production');
  // Both conditions are needed: if the production address goes away while its tab is chosen, the
  // local server is shown again without resetting the choice.
  const isOnline = environment === 'production' && online !== undefined;
  const address = isOnline ? online : dev.server?.url;

  // The toolbar stays while there is a production address, even if nothing runs locally; otherwise
  // the tabs leading there would be hidden too. The frame gets its address through framedAddress,
  // while the browser is given the plain one.
  return (
    <section aria-label="Preview" className="flex h-full min-w-0 flex-col">
      <div
        className={cn('flex h-10 shrink-0 items-center gap-1 border-b px-3', !address && !online && 'hidden')}
      >
        {online ? (
          <SegmentedTabs
            size="sm"
            label="Environment"
            value={environment}
            onChange={setEnvironment}
            options={ENVIRONMENTS}
            className="mr-2"
          />
        ) : null}
        <Mono className="min-w-0 flex-1 truncate text-muted-foreground text-xs">{address}</Mono>
        {address ? (
          <>
            <Tool label="Load it again" icon={<RotateCw />} onClick={() => setShows(shows + 1)} />
            <Tool
              label="Open in your browser"
              icon={<ExternalLink />}
              onClick={() => openExternalUrl(address)}
            />
          </>
        ) : null}
        {dev.server && !isOnline ? (
          <Tool label="Stop the app" icon={<Square />} disabled={dev.busy !== null} onClick={dev.stop} />
        ) : null}
      </div>
      {address ? (
        <PreviewFrame
          key={`${address} ${shows}`}
          url={framedAddress(address, app.id)}
          title={app.name}
          className="min-h-0 flex-1"
        />
      ) : (
        <NotRunning {...{ app, folder, code, working, dev }} />
      )}
    </section>
  );
}

/**
 * Gives the toolbar's buttons one size. The icon says nothing in words, so a label is required.
 */
function Tool({
  label,
  icon,
  disabled,
  onClick,
}: {
  label: string;
  icon: ReactNode;
  disabled?: boolean;
  onClick: () => void;
}) {
  return (
    <IconButton size="md" className="size-7" label={label} disabled={disabled} onClick={onClick}>
      {icon}
    </IconButton>
  );
}

/** So much of what a starting app prints is worth reading. */
const LAST_LINES = 8;

/**
 * Decides in a fixed order: nothing while loading, then the notice that there is no code, then the
 * button or the progress of a start.
 */
function NotRunning({
  app,
  folder,
  code,
  working,
  dev,
}: {
  app: AppRecord;
  folder: AppFolder | null;
  code: ArrivingCode;
  working: boolean;
  dev: ReturnType<typeof useDevServer>;
}) {
  // Draws nothing until the server's state is known, so a button to run the app doesn't flash up
  // before a frame.
  if (dev.loading) return null;
  const starting = dev.busy === 'starting';
  const lines = dev.output.trimEnd().split('\n').slice(-LAST_LINES).join('\n');
  // A start under way wins over a missing folder or source, so its progress stays visible. Among
  // the rest, arriving code comes before an error in bringing it.
  if (!folder?.has_source && !starting) {
    return (
      <Middle>
        {code.arriving ? (
          <Spinner label={`Bringing ${app.name} to this computer…`} />
        ) : (
          <div className="flex w-full max-w-md flex-col items-center gap-4">
            {code.error ? <ErrorNote className="w-full" reason={code.error} onRetry={code.retry} /> : null}
            <EmptyState icon={<AppWindow />} title="Nothing to see yet">
              Once {app.name} has code, you run it here.
            </EmptyState>
          </div>
        )}
      </Middle>
    );
  }
  // The error has no retry of its own because the button below does that, with its text changed to
  // match. While an agent works on the app the button is drawn less strongly, but it can still be
  // pressed.
  return (
    <Middle>
      <div className="flex w-full max-w-md flex-col items-center gap-4">
        {dev.error ? <ErrorNote className="w-full whitespace-pre-wrap" reason={dev.error} /> : null}
        {starting ? (
          <Spinner label={`Starting ${app.name}…`} />
        ) : (
          <Button variant={working ? 'outline' : 'default'} onClick={dev.start}>
            <Play aria-hidden="true" />
            {dev.error ? 'Try again' : `Run ${app.name}`}
          </Button>
        )}
        {starting && lines ? (
          <pre className="w-full overflow-hidden rounded-md bg-muted px-3 py-2 text-muted-foreground text-xs">
            {lines}
          </pre>
        ) : null}
      </div>
    </Middle>
  );
}

/**
 * Fills what the toolbar leaves and scrolls by itself if the content is too high. It can stand
 * below its users because they read it only when they render, after the module has been evaluated.
 */
const Middle = ({ children }: { children: ReactNode }) => (
  <div className="grid min-h-0 flex-1 place-items-center overflow-y-auto p-8">{children}</div>
);
