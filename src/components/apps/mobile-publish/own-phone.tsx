'use client';

import { useMemo } from 'react';
import { encode } from 'uqr';
import type { DevServer } from '@/common/apps/dev-server';
import { Button, PanelCaption, Spinner } from '@/src/components/kit';

/** Opens the app, as it runs on this computer, on the phone in one's hand. */
export function OwnPhone({
  server,
  busy,
  needsPackage,
  onTunnel,
  onInstall,
}: {
  /**
   * Null while the app isn't running; there is no address to show then.
   */
  server: DevServer | null;
  busy: boolean;
  /** The way in from other networks has to be installed first. */
  needsPackage: boolean;
  /** Lets phones in other networks in. */
  onTunnel: () => void;
  onInstall: () => void;
}) {
  if (!server) return <p className="text-muted-foreground">Run the app first, then scan its code here.</p>;
  // With the tunnel on, the local address isn't used even while the tunnel has none yet: the
  // missing address shows the spinner instead of a code that would work in this Wi-Fi alone.
  const address = server.tunnel ? server.tunnelUrl : server.lanUrl;
  return (
    <div className="flex flex-wrap items-start gap-4">
      {address ? <ScanCode text={address} /> : null}
      <div className="min-w-48 flex-1 space-y-3">
        {address ? (
          <>
            <p>Scan this with Expo Go. On an iPhone, the camera does it too.</p>
            <PanelCaption>
              {server.tunnel
                ? 'Works in any network.'
                : 'The phone has to be in the same Wi-Fi as this computer.'}
            </PanelCaption>
          </>
        ) : server.tunnel ? (
          <Spinner label="Opening the way in from outside…" />
        ) : (
          <p className="text-muted-foreground">This computer is in no network that a phone could join.</p>
        )}
        {needsPackage ? (
          <>
            <p>To open this app from another network, the package @expo/ngrok has to be installed first.</p>
            <Button size="sm" variant="outline" onClick={onInstall} loading={busy}>
              {busy ? 'Installing…' : 'Install it'}
            </Button>
          </>
        ) : server.tunnel || server.adopted ? null : (
          <Button size="sm" variant="outline" onClick={onTunnel} loading={busy}>
            My phone is in another network
          </Button>
        )}
      </div>
    </div>
  );
}

/** Dark on white in both themes: many phones read nothing else. */
function ScanCode({ text }: { text: string }) {
  // Encoding runs again when the text changes, not on each render.
  const { size, path } = useMemo(() => {
    // The border adds three light cells on each side, which scanners need to find the code's edge.
    // Size counts them: a code of 21 cells gives 27.
    const { data, size: side } = encode(text, { border: 3 });
    // Each dark cell becomes a unit square: the one at column 3, row 4 is "M3 4h1v1h-1z", which
    // goes right, down, left and closes. Light cells add nothing, so the whole code is a single
    // path.
    const dots = data.flatMap((row, y) => row.flatMap((dark, x) => (dark ? `M${x} ${y}h1v1h-1z` : [])));
    return { size: side, path: dots.join('') };
  }, [text]);
  // The view box is measured in cells, so the path needs no scaling. Crisp edges keep fine light
  // seams from showing between neighbouring squares.
  return (
    <svg
      role="img"
      aria-label={`Code for ${text}`}
      viewBox={`0 0 ${size} ${size}`}
      shapeRendering="crispEdges"
      className="size-40 shrink-0 rounded-md bg-white text-black"
    >
      <path d={path} fill="currentColor" />
    </svg>
  );
}
