'use client';

import { ShieldCheck } from 'lucide-react';
import { useState } from 'react';
import { type VerifyView, verifyViewOf } from '@/common/apps/verify-result';
import { VerifyResultView } from '@/src/components/conversation/steps/verify-result-view';
import { Button, ErrorNote, PanelCaption, useBusy } from '@/src/components/kit';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/** The checks that an app's kind promises to pass, run when its owner wants to know. */
export function AppChecksPanel({ appId, name }: { appId: string; name: string }) {
  const call = useQuarnAction();
  const [found, setFound] = useState<VerifyView | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [running, verify] = useBusy(async () => {
    setError(null);
    const reply = await call({ path: `/apps/${encodeURIComponent(appId)}/verify`, method: 'POST', body: {} });
    if (reply.ok) setFound(verifyViewOf(reply.data));
    else setError(reply.error.message || 'The checks couldn’t be run. Try again.');
  });
  return (
    <div className="max-w-2xl space-y-3">
      <div className="flex items-center gap-3">
        <Button
          size="sm"
          onClick={() => void verify()}
          loading={running}
          icon={<ShieldCheck aria-hidden="true" />}
        >
          Verify
        </Button>
        <PanelCaption>
          {running ? 'This can take a few minutes.' : `Checks whether ${name} still does what it should.`}
        </PanelCaption>
      </div>
      {error ? <ErrorNote reason={error} /> : null}
      {found && !running ? (
        <div role="status">
          <VerifyResultView view={found} />
        </div>
      ) : null}
    </div>
  );
}
