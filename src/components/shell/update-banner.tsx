'use client';

import { Download, RotateCw, X } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { UpdateState } from '@/common/channels/shell';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button } from '@/src/components/kit';
import { isWindows } from '@/src/components/kit/shortcut';
import { OUTSIDE_PAGES } from '@/src/constants/outside-pages';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { keepInBrowser, recall, yesOrNo } from '@/src/quarn-client/remembered';

/**
 * Kept in session storage, so putting the banner aside outlasts a reload but not the browser
 * session.
 */
const DISMISSED = 'brimlet-update-banner-dismissed';

/** Tells of a new version and takes it in, on the last lines of the sidebar. */
export function UpdateBanner() {
  // Nothing is drawn in this state. Where there is no desktop app, it stays that way.
  const [state, setState] = useState<UpdateState>({ status: 'idle' });
  const [dismissed, setDismissed] = useState(() => recall(DISMISSED, yesOrNo, 'sessionStorage'));

  useEffect(() => {
    const desktop = desktopApi();
    if (!desktop) return;
    // Asks for the present state, as changes from before the subscription wouldn't be told. If
    // this fails, the state stays as it is. Unlike a pushed change, the answer doesn't lift an
    // earlier dismissal.
    desktop.updaterGetState().then(setState, () => {});
    // The function returned here ends the subscription when the banner goes away.
    return desktop.onUpdaterStateChange((next) => {
      // Only these two states call for a decision by the user, so they undo a dismissal. Progress
      // and errors leave it in force.
      if (next.status === 'available' || next.status === 'downloaded') {
        keepInBrowser(DISMISSED, null, 'sessionStorage');
        setDismissed(false);
      }
      setState(next);
    });
  }, []);

  if (['idle', 'checking', 'not-available'].includes(state.status)) return null;
  // A finished download is shown even if the banner was put aside. This matters after a reload,
  // when the dismissal is recalled from storage and the state comes from updaterGetState, which
  // doesn't clear it.
  if (dismissed && state.status !== 'downloaded') return null;

  const dismiss = () => {
    // Storage keeps the choice for the next mounting, and the state hides the banner now.
    keepInBrowser(DISMISSED, true, 'sessionStorage');
    setDismissed(true);
  };

  // Failure can come as an answer without success or as a rejection, and both end in 'error'.
  // Success sets nothing here: 'downloaded' arrives through the subscription above.
  const download = async () => {
    const desktop = desktopApi();
    if (!desktop) return setState({ status: 'error', error: 'Updater is unavailable.' });
    // Set before the request goes out, so that "Starting download…" takes the place of the Update
    // button at once and it can't be pressed twice.
    setState({
      status: 'downloading',
      progress: { percent: 0, bytesPerSecond: 0, total: 0, transferred: 0 },
    });
    const fallback = "Couldn't download the update.";
    try {
      const outcome = await desktop.updaterDownloadUpdate();
      if (!outcome.success) setState({ status: 'error', error: outcome.error || fallback });
    } catch {
      setState({ status: 'error', error: fallback });
    }
  };

  // Undefined if no download page is set, and the banner then has no button. The label depends on
  // the state because this button serves both the offer and the failure.
  const manual = OUTSIDE_PAGES.download ? (
    <Button size="xs" variant="outline" onClick={() => openExternalUrl(OUTSIDE_PAGES.download)}>
      <Download /> {state.status === 'error' ? 'Download and reinstall' : 'Download'}
    </Button>
  ) : undefined;

  if (state.status === 'available') {
    return isWindows() ? (
      <Banner onDismiss={dismiss} action={manual}>
        New version available — download and reinstall to update
      </Banner>
    ) : (
      <Banner
        onDismiss={dismiss}
        action={
          <Button size="xs" onClick={download}>
            Update
          </Button>
        }
      >
        New version available
      </Banner>
    );
  }
  if (state.status === 'downloading') {
    // Rounded before it is compared with zero: 0.4 still reads "Starting download…", while 0.5
    // reads 1%.
    const percent = Math.round(state.progress.percent);
    return (
      <Banner onDismiss={dismiss}>
        {percent > 0 ? (
          <p>
            Downloading update
            {/* Read aloud at each step, it would drown all else. */}
            <span aria-live="off"> — {percent}%</span>
          </p>
        ) : (
          'Starting download…'
        )}
      </Banner>
    );
  }
  // Gets no onDismiss and so no cross, in keeping with the check above that ignores a dismissal in
  // this state.
  if (state.status === 'downloaded') {
    return (
      <Banner
        action={
          <Button size="xs" onClick={() => desktopApi()?.updaterQuitAndInstall()}>
            Restart to Update
          </Button>
        }
      >
        Update downloaded
      </Banner>
    );
  }
  // Reached with 'error', as the states handled above have returned by now. Retrying looks for
  // updates afresh instead of repeating the download, and what it finds comes back through the
  // subscription.
  return (
    <Banner
      onDismiss={dismiss}
      action={
        isWindows() ? (
          manual
        ) : (
          <Button
            size="xs"
            variant="outline"
            title={state.status === 'error' ? state.error : undefined}
            onClick={() => desktopApi()?.updaterCheckForUpdates()}
          >
            <RotateCw /> Retry Update
          </Button>
        )
      }
    >
      The update didn’t work.
    </Banner>
  );
}

/**
 * With role="status", screen readers announce changed text without interrupting. The cross and the
 * action row are drawn only if they were passed in.
 */
function Banner({
  children,
  action,
  onDismiss,
}: {
  children: ReactNode;
  action?: ReactNode;
  onDismiss?: () => void;
}) {
  return (
    <div role="status" className="mx-3 mb-2 rounded-md border bg-raised p-2.5 text-xs">
      <div className="flex items-start gap-2">
        <div className="min-w-0 flex-1">{children}</div>
        {onDismiss ? (
          <button
            type="button"
            aria-label="Dismiss"
            onClick={onDismiss}
            className="bm-focus -mt-0.5 -mr-1 grid size-5 place-items-center rounded-sm text-faint hover:bg-accent hover:text-foreground"
          >
            <X aria-hidden="true" className="size-3" />
          </button>
        ) : null}
      </div>
      {action ? <div className="mt-2">{action}</div> : null}
    </div>
  );
}
