'use client';

import type { AppRecord } from '@/common/records/app';
import { OwnPhone } from '@/src/components/apps/mobile-publish/own-phone';
import { PhonePanel } from '@/src/components/apps/mobile-publish/phone-panel';
import { ErrorNote } from '@/src/components/kit';
import { explainPreviewError } from './preview-error.pure';
import { RuntimeInstallCard } from './start-problem';
import { useDevServer } from './use-dev-server';

/** The app on a phone, as it runs on this computer. */
export function AppPhone({
  projectId,
  app,
  cwd,
  onBring,
  onOpenFiles,
}: {
  projectId: string;
  app: AppRecord;
  cwd: string | null;
  onBring: () => void;
  onOpenFiles: () => void;
}) {
  // No options are given, so this component doesn't ask for an automatic start: the app is started
  // from the buttons below.
  const { server, busy, failure, start, installTunnelPackage } = useDevServer(projectId, app);
  // A missing tunnel package arrives as a failure like others, but it is kept out of the error
  // note: `OwnPhone` gets it as a flag, next to the handler that installs the package.
  const needsPackage = Boolean(failure?.needsTunnelPackage);
  // `onStart` is withheld while something is under way, so that no second start is asked for.
  // `OwnPhone` is left out only for a server of flavor “web”; with no server yet it is there,
  // since its tunnel button can start one.
  return (
    <div className="space-y-4">
      {failure && !needsPackage ? (
        // The preview above has what it printed.
        <ErrorNote reason={explainPreviewError(failure.message).message} />
      ) : null}
      {failure?.missingRuntime ? (
        <RuntimeInstallCard
          projectId={projectId}
          runtime={failure.missingRuntime}
          tool={failure.missingTool}
        />
      ) : null}
      <PhonePanel
        projectId={projectId}
        app={app}
        cwd={cwd}
        server={server}
        onBring={onBring}
        onOpenFiles={onOpenFiles}
        onStart={busy ? undefined : () => void start()}
        ownPhone={
          server?.flavor === 'web' ? null : (
            <OwnPhone
              server={server}
              needsPackage={needsPackage}
              busy={busy !== null}
              onTunnel={() => void start({ tunnel: true })}
              onInstall={() => void installTunnelPackage()}
            />
          )
        }
      />
    </div>
  );
}
