'use client';

import type { AppRecord } from '@/common/records/app';
import { AtWorkElsewhere, NeedsYou, WaitingMessages } from '@/src/components/composer/composer-notices';
import { useWaitingMessages } from '@/src/components/composer/message-queue';
import { TaskComposer } from '@/src/components/composer/task-composer';
import { AppAutonomyPicker } from './app-autonomy-picker';
import { StudioAppPicker } from './app-picker';
import type { StudioTalk } from './use-studio-talk';

/** Where one writes what should change in an app. */
export function StudioComposer({
  projectId,
  app,
  apps,
  folder,
  studio,
  onShowQuestion,
}: {
  projectId: string;
  app: AppRecord;
  apps: readonly AppRecord[];
  /** Of the app, on this computer. */
  folder: string | null;
  /**
   * Owned by the caller. The picked app, the autonomy and the way to send all live there, and this
   * component keeps no state of its own beside the waiting messages it reads.
   */
  studio: StudioTalk;
  onShowQuestion: () => void;
}) {
  const { talk, picked, composer, runOn, asks } = studio;
  // A talk without an id has no queue to look up yet, hence the null.
  const waiting = useWaitingMessages(talk.id ? { conversationId: talk.id } : null);
  // An app is linked only if a folder is recorded for it and still exists. With apps a and b and
  // an existing folder for a alone, the set holds b. Until the folders are known, it holds every
  // app.
  const unlinked = new Set(
    apps.flatMap(({ id }) => (talk.folders?.some((one) => one.web_app_id === id && one.exists) ? [] : id)),
  );
  // The draft belongs to the app on screen, so picking another target keeps what was written,
  // while the placeholder names the picked one. `toReversed` copies the questions, which leaves
  // the order in `asks` untouched. A message taken back goes into the field through the composer's
  // ref.
  return (
    <TaskComposer
      ref={composer}
      draft={`app:${app.id}`}
      projectId={projectId}
      teammates={studio.teammates}
      runOn={runOn}
      running={talk.running}
      folder={folder}
      artifacts={talk.artifacts}
      placeholder={`What should change in ${(picked ?? app).name}?`}
      onRunOnChange={runOn.setControl}
      runOnNote={runOn.note}
      onStop={talk.stop}
      onSend={studio.send}
      question={asks.question}
      controls={
        <>
          <AppAutonomyPicker value={studio.autonomy} onChange={studio.setAutonomy} />
          <StudioAppPicker
            apps={apps}
            value={picked}
            onChange={({ id }) => studio.choose(id)}
            unlinkedAppIds={unlinked}
          />
        </>
      }
      notices={
        <>
          <NeedsYou
            questions={asks.pendingAsks.toReversed()}
            byEnter={asks.question !== undefined}
            onOpen={onShowQuestion}
          />
          <AtWorkElsewhere how={talk.elsewhere} steps={talk.steps} />
          <WaitingMessages messages={waiting} onTakeBack={(written) => composer.current?.insert(written)} />
        </>
      }
    />
  );
}
