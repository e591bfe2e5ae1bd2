'use client';

import { Download, RefreshCw } from 'lucide-react';
import { useEffect, useState } from 'react';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, useBusy } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/**
 * Serves as the label of the button and is quoted in the instructions, so the two can't drift
 * apart.
 */
const CHECK_AGAIN = "I've installed it";

/** Skills are fetched with a program that comes with Node.js. */
export function NodeRequiredBanner() {
  // Starts as true so that the banner doesn't flash up before the first answer. It also stays
  // hidden when there is no desktop API or that first check fails.
  const [available, setAvailable] = useState(true);
  useEffect(() => {
    desktopApi()
      ?.workspaceCheckNodeAvailable()
      .then(setAvailable, () => {});
  }, []);
  const [checking, check] = useBusy(async () => {
    // Has to come before the check, which could otherwise repeat the remembered answer from before
    // Node.js was installed.
    await desktopApi()?.workspaceClearNodeAvailableCache();
    // Without a desktop API there is no answer, which counts as not available here, so the banner
    // stays. An answer of true removes it.
    setAvailable((await desktopApi()?.workspaceCheckNodeAvailable()) ?? false);
  });
  if (available) return null;
  return (
    <div role="note" className="rounded-lg border border-warning/30 bg-warning/8 p-4">
      <p className="font-medium">Node.js Required</p>
      <p className="mt-1 text-muted-foreground">
        Installing skills requires Node.js on your computer. It only takes a minute to set up — download the
        installer, open it, and follow the steps. Once done, click "{CHECK_AGAIN}" below.
      </p>
      <div className="mt-3 flex gap-2">
        <Button size="sm" onClick={() => openExternalUrl('https://nodejs.org/en/download')}>
          <Download aria-hidden="true" />
          Download Node.js
        </Button>
        <Button
          size="sm"
          variant="outline"
          onClick={() => void check()}
          loading={checking}
          icon={<RefreshCw aria-hidden="true" />}
        >
          {checking ? 'Checking...' : CHECK_AGAIN}
        </Button>
      </div>
    </div>
  );
}
