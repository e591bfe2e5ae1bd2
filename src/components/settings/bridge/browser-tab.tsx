'use client';

import { useEffect } from 'react';
import { toast } from 'sonner';
import type { ExtensionStatus } from '@/common/channels/desktop';
import type { FileOutcome } from '@/common/channels/files';
import { messageOf } from '@/common/text/error-message.pure';
import { Button, ErrorNote, Mono, Spinner, StatusPill, useBusy } from '@/src/components/kit';
import { SettingsGroup, SettingsRow } from '@/src/components/settings/settings-frame';
import { OUTSIDE_PAGES } from '@/src/constants/outside-pages';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useDesktopRead } from '@/src/quarn-client/use-desktop-read';

/** Whether agents are let into the owner's own browser, and the way to end that. */
export function BrowserTab() {
  // The status on screen is renewed in two ways after the first read: `reload` reads it again when
  // the desktop reports a change, and `change` puts in the answer that a button's call brought
  // back.
  const {
    data: status,
    error,
    change,
    reload,
  } = useDesktopRead<ExtensionStatus>('browser extension', (desktop) => desktop.getBrowserExtension(), {
    about: null,
  });
  // The effect returns what the subscription returns, so React calls that as the cleanup. Without
  // a desktop API the result is undefined and there is nothing to clean up.
  useEffect(() => desktopApi()?.onBrowserExtensionChanged(reload), [reload]);

  // Connect and Disconnect share this one runner and its `busy` flag, so both are disabled while
  // either call is under way.
  const [busy, run] = useBusy(async (work: () => Promise<ExtensionStatus> | undefined) => {
    try {
      const now = await work();
      // The call answers with the status after it, which replaces the old one without another
      // read. Without a desktop API `now` is undefined and the status stays as it was.
      if (now) change(() => now);
    } catch (error) {
      // A rejected call ends here as a message, and the rows keep the last known status.
      toast.error(messageOf(error));
    }
  });
  // The error is tested before the spinner, or a failed first read would look like endless
  // loading. With a status at hand a later error is passed over, and the last status stays on
  // screen.
  if (!status && error) return <ErrorNote reason={error.message} onRetry={reload} />;
  if (!status) return <Spinner label="Loading..." />;
  // `connected` picks the first row, and `listening` only words its hint when there is no
  // connection: with both false the hint speaks of the port. `waiting` adds a row of its own
  // whatever the other two say, and its `id` is the one handed back on Connect.
  const { listening, connected, waiting } = status;

  // For the buttons that open pages outside the app. Just an explicit `success: false` is told;
  // success and an undefined outcome, as without a desktop API, pass in silence. `void` drops the
  // value of the toast call.
  const tell = (outcome?: FileOutcome) => void (outcome?.success === false && toast.error(outcome.error));

  return (
    <SettingsGroup>
      {connected ? (
        <SettingsRow
          label="Your browser"
          hint="Agents work in it, with your tabs and all you are signed in to. A blue frame shows where."
        >
          <StatusPill label="connected" tone="success" />
          <Button
            variant="secondary"
            disabled={busy}
            onClick={() => run(() => desktopApi()?.disconnectBrowserExtension())}
          >
            Disconnect
          </Button>
        </SettingsRow>
      ) : (
        <SettingsRow
          label="Your browser"
          hint={
            listening
              ? 'Agents work in a browser of their own. To let them into yours, add the Brimlet extension to it.'
              : 'The extension can’t connect, because another program uses its port. Quit that program, then start Brimlet again.'
          }
        >
          <StatusPill label="not connected" tone="neutral" />
        </SettingsRow>
      )}
      {waiting ? (
        <SettingsRow
          label="An extension wants to connect"
          hint={
            <>
              Your browser’s page of extensions shows the ID of the Brimlet extension. This one is{' '}
              <Mono>{waiting.id}</Mono>
            </>
          }
        >
          <Button
            disabled={busy}
            onClick={() => run(() => desktopApi()?.connectBrowserExtension(waiting.id))}
          >
            Connect
          </Button>
        </SettingsRow>
      ) : null}
      <SettingsRow
        label="Extensions"
        hint={
          // Some browsers start without the page: they take its address from their owner alone.
          <>
            Where you add the Brimlet extension, or take it away. If your browser shows an empty tab, enter{' '}
            <Mono>chrome://extensions</Mono> there.
          </>
        }
      >
        {OUTSIDE_PAGES.extension ? (
          <Button
            variant="secondary"
            onClick={async () => tell(await desktopApi()?.openExtensionShop(OUTSIDE_PAGES.extension!))}
          >
            Get the Extension
          </Button>
        ) : null}
        <Button variant="secondary" onClick={async () => tell(await desktopApi()?.openExtensionsPage())}>
          Open Extensions Page
        </Button>
      </SettingsRow>
    </SettingsGroup>
  );
}
