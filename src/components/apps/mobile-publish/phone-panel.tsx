'use client';

import type { ReactNode } from 'react';
import type { DevServer } from '@/common/apps/dev-server';
import type { AppRecord } from '@/common/records/app';
import { Card } from '@/src/components/kit';
import { AppFolderRow } from './app-folder-row';
import { Simulators } from './simulators';
import { TestApp } from './test-app';

/** The app on a phone while it is being made: one that this computer shows, or the owner's own. */
export function PhonePanel({
  projectId,
  app,
  cwd,
  server,
  onStart,
  ownPhone,
  onBring,
  onOpenFiles,
}: {
  projectId: string;
  app: AppRecord;
  cwd: string | null;
  server: DevServer | null;
  /** Nothing while it starts already. */
  onStart?: () => void;
  /** The way to the phone in one's hand. */
  ownPhone: ReactNode;
  onBring: () => void;
  onOpenFiles: () => void;
}) {
  return (
    <div className="@container space-y-4">
      <AppFolderRow path={cwd} onSetup={onBring} onOpenFiles={onOpenFiles} />
      {cwd ? (
        <div className="grid grid-cols-1 items-start gap-4 @3xl:grid-cols-2">
          <div className="min-w-0 space-y-4">
            <Part title="On this computer">
              <Simulators appId={app.id} cwd={cwd} server={server} onStart={onStart} />
            </Part>
            {ownPhone ? <Part title="On your phone, as it runs here">{ownPhone}</Part> : null}
          </div>
          <Part title="Your test app">
            <TestApp app={app} projectId={projectId} />
          </Part>
        </div>
      ) : null}
    </div>
  );
}

function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <Card className="min-w-0 p-4">
      <h3 className="mb-3 font-medium">{title}</h3>
      {children}
    </Card>
  );
}
