'use client';

import { useRouter } from 'next/navigation';
import type { ReactNode, RefObject } from 'react';
import type { AppRecord } from '@/common/records/app';
import { useApprovalCenter } from '@/src/components/approvals/approval-center';
import { OwnDecision } from '@/src/components/approvals/own-decision';
import { useOpenApp } from '@/src/components/apps/use-open-app';
import { entityHref, recordsHref } from '@/src/components/common/page-links.pure';
import type { useAsks } from '@/src/components/conversation/questions/use-asks';
import { TaskThread } from '@/src/components/conversation/thread/task-thread';
import type { TaskThreadHandle } from '@/src/components/conversation/thread/types';
import { useProjectTabs } from '@/src/components/conversation/thread/use-project-tabs';
import { ErrorNote } from '@/src/components/kit';
import { TryAgain } from '@/src/components/tasks/try-again';
import type { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useViewer } from '@/src/components/tasks/use-viewer';
import { FirstWords } from './first-words';
import { UndoOffer } from './undo-offer';
import type { useAppConversation } from './use-app-conversation';
import { wordWork } from './work-words.pure';

/** What was said about the app and done to it, with the field to go on. */
export function StudioAssistant({
  thread,
  projectId,
  app,
  cwd,
  talk,
  asks,
  runOn,
  composer,
  onSay,
  onRestored,
}: {
  /**
   * Goes straight to `TaskThread`, so whoever owns the ref can reach the thread's handle from
   * outside this component.
   */
  thread: RefObject<TaskThreadHandle | null>;
  projectId: string;
  app: AppRecord;
  /**
   * The thread and the offer to undo get the same folder. It may be null, and is passed on as it
   * is.
   */
  cwd: string | null;
  /**
   * One conversation feeds the thread, the offer to try again and the offer to undo, so all three
   * see the same messages, steps and running state. Its type follows the hook, so a change there
   * shows up here when compiling.
   */
  talk: ReturnType<typeof useAppConversation>;
  /**
   * Spread into `TaskThread` whole. Whatever the hook returns becomes a prop there, and would
   * replace one of the same name that is written before the spread.
   */
  asks: ReturnType<typeof useAsks>;
  runOn: ReturnType<typeof usePmRunOn>;
  /**
   * Built by the caller and only placed here, at the very bottom under both offers.
   */
  composer: ReactNode;
  /** Sends what was picked in the talk. */
  onSay: (text: string) => unknown;
  /** The app is as it was before. */
  onRestored: () => void;
}) {
  const viewer = useViewer();
  const router = useRouter();
  const openProjectTab = useProjectTabs(projectId);
  const openApp = useOpenApp(projectId);
  const { decisions } = useApprovalCenter();
  // The approval center may hold decisions of other projects, so only those of this one are kept.
  // `place` below counts within this shorter list.
  const open = decisions.filter((decision) => decision.projectId === projectId);
  // Open decisions take half the height at most and scroll by themselves, which leaves room for
  // the talk. The empty thread has two meanings: if loading failed it shows the reason and a way
  // to retry, otherwise the first words for this app. Undoing is offered only while nothing runs,
  // so that files aren't put back while the agent may still be changing them.
  return (
    <div className="flex h-full min-h-0 flex-col">
      {open.length > 0 ? (
        <div className="max-h-1/2 shrink-0 divide-y overflow-y-auto border-b bg-raised">
          {open.map((decision, place) => (
            <OwnDecision key={decision.id} decision={decision} place={place} surface="assistant" />
          ))}
        </div>
      ) : null}
      <TaskThread
        ref={thread}
        messages={talk.messages}
        steps={talk.steps}
        artifacts={talk.artifacts}
        loading={talk.loading}
        earlier={{ hasMore: talk.hasEarlier, onLoad: talk.loadEarlier }}
        viewer={viewer}
        cwd={cwd}
        runsOn={runOn}
        running={talk.running}
        {...asks}
        signedByTool
        wording={wordWork}
        onSend={onSay}
        onStop={talk.stop}
        onOpenApp={openApp}
        onOpenProjectTab={openProjectTab}
        onOpenRecords={(page) => router.push(recordsHref(projectId, page))}
        onOpenEntity={(type, id) => router.push(entityHref(projectId, type, id))}
        onLoadStepDetail={talk.loadStep}
        empty={
          talk.error ? (
            <ErrorNote reason={talk.error} onRetry={talk.retry} />
          ) : (
            <FirstWords projectId={projectId} app={app} />
          )
        }
      />
      <div className="shrink-0 space-y-2 px-3 pb-3">
        <TryAgain
          conversationId={talk.id}
          messages={talk.messages}
          runOn={runOn}
          running={talk.running}
          begin={talk.begin}
        />
        {talk.running ? null : (
          <UndoOffer steps={talk.steps} loadStep={talk.loadStep} cwd={cwd} onRestored={onRestored} />
        )}
        {composer}
      </div>
    </div>
  );
}
