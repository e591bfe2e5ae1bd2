'use client';

import { Eye } from 'lucide-react';
import { resolveAppIframeUrl } from '@/common/apps/app-types.pure';
import { recordOf, textOf } from '@/common/daemon/json.pure';
import type { TaskTarget } from '@/common/records/project-task';
import { useAppFolder } from '@/src/components/apps/running/use-app-folder';
import { useIsNewerHere } from '@/src/components/apps/running/use-is-newer-here';
import { AppTypeIcon } from '@/src/components/common/app-type-icon';
import { openExternalUrl } from '@/src/components/common/open-links';
import { Button, useTry } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { useDeployments } from '@/src/quarn-client/use-publishing';
import { useQuarnAction } from '@/src/quarn-client/use-quarn';

/**
 * One app as the buttons need it, merged from what the task noted and what the project's app list
 * says now.
 */
interface SeenApp {
  appId: string;
  appName: string | null;
  appType: string | null;
  framework?: string | null;
  /** Where it is online. */
  address?: string;
}

/**
 * Buttons to the apps that work was done on. In the browser an app opens where it is online with that work, else as it runs
 * on this computer; `onOpenInApp` shows it in Brimlet.
 */
export function SeeItActions({
  projectId,
  targets,
  onOpenInApp,
}: {
  projectId: string;
  targets: readonly TaskTarget[];
  onOpenInApp?: (appId: string) => void;
}) {
  const { apps } = useProjectApps(projectId);
  // A target without an app id yields an empty list and so drops out. An app that isn't in the
  // project's list still gets its button, with the name and type the target noted and no
  // framework. Two targets of which one has no id leave a single button, and `named` is then
  // false.
  const seen = targets.flatMap(({ appId, appName, appType }): SeenApp[] => {
    const app = apps.find(({ id }) => id === appId);
    const address = resolveAppIframeUrl(app);
    // What a task noted of its app can be older, and says less.
    const kind = { appType: app?.type ?? appType, framework: app?.framework };
    return appId ? [{ appId, appName: app?.name ?? appName, ...kind, address }] : [];
  });
  if (seen.length === 0) return null;
  return (
    <div className="mt-2 flex flex-wrap items-start gap-1.5">
      {seen.map((app) => (
        <SeeIt
          key={app.appId}
          named={seen.length > 1}
          projectId={projectId}
          app={app}
          onOpenInApp={onOpenInApp}
        />
      ))}
    </div>
  );
}

/**
 * Names for people, keyed by the runtime that a failed start reports; other runtimes have no entry
 * and lead to the general sentence.
 */
const RUNTIMES: Readonly<Record<string, string>> = { node: 'Node.js', python: 'Python' };

function SeeIt({
  projectId,
  app,
  named,
  onOpenInApp,
}: {
  projectId: string;
  app: SeenApp;
  named: boolean;
  onOpenInApp?: (appId: string) => void;
}) {
  const call = useQuarnAction();
  const { appId: webAppId, appName, appType, framework } = app;
  // React needs the same hooks in every render, so an app without an address passes null to the
  // two below instead of skipping them.
  const online = app.address ? webAppId : null;
  const { folder } = useAppFolder(projectId, online);
  const { data: published } = useDeployments(projectId, online);
  // What was done since the app was published isn't there.
  const isNewerHere = useIsNewerHere(folder, published?.deployments ?? null);
  // Dropping the address changes two things at once: the click starts the app on this computer,
  // and the label turns from “See it online” to “See it”.
  const address = isNewerHere ? undefined : app.address;

  // With `onOpenInApp` given, the URL is ignored and the app's id alone decides what is shown.
  const show = (url: string) => (onOpenInApp ? onOpenInApp(webAppId) : openExternalUrl(url));
  // The ways to show the app are tried in order: its online address, the server that the call
  // answers with, then the view inside the product. A text is returned, and shown below the
  // button, when none of them applies.
  const [starting, open, error] = useTry(appName ?? 'Your app', async () => {
    if (address) return void show(address);
    // An app that runs already is answered as it is.
    const reply = await call({
      path: '/dev-server',
      method: 'POST',
      body: { webAppId, projectId, kind: appType ?? undefined },
    });
    if (reply.data?.server) return void show(reply.data.server.url);
    // There it says why, with all that the server printed.
    if (onOpenInApp) return void onOpenInApp(webAppId);
    // A tool named in the details wins over the runtime. Without one, a runtime of `python` gives
    // “This computer has no Python yet”. With neither, `String` turns the missing runtime into the
    // word “undefined”, which has no entry, so the general sentence is shown.
    const details = recordOf(reply.error?.details);
    const missing = textOf(details.tool) ?? RUNTIMES[String(details.runtime)];
    return missing
      ? `This computer has no ${missing} yet, so the app can't run here. Ask the team to install it.`
      : "Couldn't start the app here. Open it in Brimlet to see why.";
  });

  const icon = onOpenInApp ? (
    <AppTypeIcon type={appType} framework={framework} />
  ) : (
    <Eye aria-hidden="true" />
  );
  // Opening inside the product comes first, so an online address changes the label only where the
  // app goes to the browser.
  const label = onOpenInApp ? 'Open' : address ? 'See it online' : 'See it';
  return (
    <div>
      <Button
        size="sm"
        variant="outline"
        title={onOpenInApp ? `Open ${appName ?? 'this app'} here` : undefined}
        onClick={open}
        loading={starting}
        icon={icon}
      >
        {starting ? 'Starting…' : label}
        {named && appName ? `${onOpenInApp ? '' : ' ·'} ${appName}` : ''}
      </Button>
      {error ? (
        <p role="alert" className="mt-1 max-w-[40rem] text-warning text-xs">
          {error}
        </p>
      ) : null}
    </div>
  );
}
