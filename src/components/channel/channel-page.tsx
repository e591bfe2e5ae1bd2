'use client';

import { Hash, PanelRight } from 'lucide-react';
import { useRouter } from 'next/navigation';
import { useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { toast } from 'sonner';
import type { ConversationStep } from '@/common/records/conversation';
import { openAsks } from '@/common/steps/talk.pure';
import { getChannelMessageStepDetail, setChannelMessagePinned } from '@/src/actions/project-channels';
import { useOpenApp } from '@/src/components/apps/use-open-app';
import { channelHref, entityHref, recordsHref } from '@/src/components/common/page-links.pure';
import { onceWorkIsPlanned } from '@/src/components/composer/autonomy.pure';
import { AtWorkElsewhere, NeedsYou, WaitingMessages } from '@/src/components/composer/composer-notices';
import { useWaitingMessages } from '@/src/components/composer/message-queue';
import { usePlanAutonomy } from '@/src/components/composer/plan-autonomy';
import { answerTo } from '@/src/components/composer/send-target.pure';
import { type ComposerHandle, TaskComposer } from '@/src/components/composer/task-composer';
import { keepUnsent, withWaitingFiles } from '@/src/components/composer/unsent';
import { useAsks } from '@/src/components/conversation/questions/use-asks';
import { showQuestion } from '@/src/components/conversation/thread/show-question';
import type { TaskThreadHandle } from '@/src/components/conversation/thread/types';
import { useProjectTabs } from '@/src/components/conversation/thread/use-project-tabs';
import { useProjectChannels } from '@/src/components/conversation/use-project-channels';
import { EmptyState, ErrorNote, IconButton, SidePane, useResizablePane } from '@/src/components/kit';
import { TaskPageView } from '@/src/components/task-page/task-page';
import { TaskAgentStatus } from '@/src/components/tasks/task-agent-status';
import { TryAgainOffer } from '@/src/components/tasks/try-again';
import { usePmRunOn } from '@/src/components/tasks/use-pm-run-on';
import { useTeammates } from '@/src/components/tasks/use-teammates';
import { useViewer } from '@/src/components/tasks/use-viewer';
import { useEnsureProjectFolder } from '@/src/quarn-client/use-project-folder';
import { ChannelGoals, GoalStanding, useChannelGoals } from './channel-goals';
import { ChannelSearchPanel } from './channel-search';
import { ChannelTaskCard } from './channel-task-card';
import { ChannelThread } from './channel-thread';
import { useChannel } from './use-channel';

export interface ChannelPageProps {
  projectId: string;
  channelId: string;
  /** A task of the channel that is open, with its title until it has been read. */
  task?: { id: string; title?: string };
  /** The goal for which one came here. */
  goalId?: string;
}

/** A room of the project, or one of its tasks. */
export function ChannelRoom({ projectId, channelId, task, goalId }: ChannelPageProps) {
  // The name is looked up among the project's channels by id, and stays an empty string while the
  // list has not come or when the id is not in it. So the texts that use it have a fallback, such
  // as "Channel" in the heading.
  const { channels } = useProjectChannels(projectId);
  const name = channels.find(({ id }) => id === channelId)?.name ?? '';
  // Without a task the room itself is drawn. The key makes React build a new view for each
  // channel, so a search jump still waiting, the refs and the effect that greets do not carry over
  // from one channel to the next.
  if (!task)
    return (
      <ChannelView key={channelId} projectId={projectId} channelId={channelId} name={name} goalId={goalId} />
    );
  // Where the task page leads back to: "# design" for a channel named design, or plain "Channel"
  // as long as the name is empty.
  const from = { href: channelHref(projectId, channelId), label: name ? `# ${name}` : 'Channel' };
  return <TaskPageView projectId={projectId} taskId={task.id} title={task.title} from={from} />;
}

/**
 * Holds the page of one channel together. The channel's records come from `useChannel`, and
 * sending, pinning, searching and answering go through the functions below to the thread, the
 * composer and the side pane. Thread and composer are also reached through refs, for scrolling to
 * a message and for putting text back.
 */
function ChannelView({
  projectId,
  channelId,
  name,
  goalId,
}: Omit<ChannelPageProps, 'task'> & { name: string }) {
  const runOn = usePmRunOn(projectId);
  // The choice of where to run is handed on just when there is an override; otherwise the channel
  // gets undefined and not the unchanged default.
  const channel = useChannel(projectId, channelId, runOn.hasOverride ? runOn : undefined);
  const [autonomy] = usePlanAutonomy(projectId);
  const teammates = useTeammates(projectId, runOn);
  const viewer = useViewer();
  const { path: cwd } = useEnsureProjectFolder(projectId);
  const waiting = useWaitingMessages({ channelId });
  const thread = useRef<TaskThreadHandle>(null);
  const composer = useRef<ComposerHandle>(null);
  // Runs once per mount, after the composer's ref is set and before the browser paints. As the
  // view is keyed by channel, that is once for each channel entered.
  useLayoutEffect(() => composer.current?.greet(), []);
  const { running } = channel;
  // The goal from the page's props goes in here; the list, whether the pane is shown, and the
  // toggle come back and steer the header button as well as the side pane.
  const goals = useChannelGoals(projectId, channelId, goalId);
  const pane = useResizablePane('brimlet-channel-panel');
  const openProjectTab = useProjectTabs(projectId);
  const openApp = useOpenApp(projectId);
  const router = useRouter();

  // Questions that agents ask are answered through the channel itself, so answers travel the same
  // way as typed messages. The result is spread into the thread, and the composer takes its
  // `question`.
  const asks = useAsks({
    place: { channelId },
    live: running,
    steps: channel.steps,
    projectId,
    onSend: (text, replies) => {
      // The first reply decides for the whole batch whom the answer goes to: its source message is
      // looked up here, and that message's agent role picks the recipient. With no replies, or a
      // source that is not among the loaded messages, the role is undefined and `answerTo` has to
      // do without it.
      const asked = channel.messages.find(({ id }) => id === replies[0]?.sourceMessageId);
      return channel.send({ text, ...answerTo(asked?.agent_role, teammates) }, replies);
    },
  });
  // For text that does not come from the composer's own send, such as the thread's `onSend` or a
  // goal's question. It mentions nobody, and a failed send is handed to `keepUnsent` with the text
  // instead of being left as an unhandled rejection.
  const say = (text: string) => channel.send({ text, mentions: [] }).catch(keepUnsent(composer, text));
  // The pin changes on screen after the server has answered: the message it returns is taken into
  // the channel's records, from which the thread draws its pins. On failure the records stay as
  // they are and a toast gives the reason.
  const pin = async (messageId: string, pinned: boolean) => {
    const { data, error } = await setChannelMessagePinned(projectId, channelId, messageId, pinned);
    if (data) channel.take(data);
    else toast.error(error);
  };
  // A search result that is still to be scrolled to, with the words it was found by; null when
  // there is none. It is state and not a ref, so that setting it runs the effect below.
  const [sought, seek] = useState<[message: string, words: string] | null>(null);
  // A result may lie further back than what is loaded, so the messages are first read back to its
  // `seq`, and then it is marked as sought. If reading fails, nothing is sought and the toast says
  // why.
  const open = ({ id, seq }: { id: string; seq: number }, words: string) =>
    channel.loadUntil(seq).then(
      () => seek([id, words]),
      (error: Error) => toast.error(error.message),
    );
  // Its row exists once the older messages are drawn.
  // biome-ignore lint/correctness/useExhaustiveDependencies: with the messages come the rows
  useEffect(() => {
    // The target is cleared once the thread reports that it scrolled. Until then it stays, and
    // each change of the messages tries again. Clearing it matters: otherwise the next new message
    // would pull the reader back to the old result.
    if (sought && thread.current?.scrollToMessage(...sought)) seek(null);
  }, [sought, channel.messages]);
  // The action reports failure as a value, while the thread's loader reports it by rejecting, so
  // an answer without data is turned into a thrown error here.
  const loadStep = async ({ id }: ConversationStep) => {
    const { data, error } = await getChannelMessageStepDetail(projectId, channelId, id);
    if (!data) throw new Error(error);
    return data;
  };
  // Questions that stand open in the messages themselves, apart from `asks.pendingAsks`. Memoised,
  // because the page also renders for reasons that leave the messages alone.
  const asked = useMemo(() => openAsks(channel.messages), [channel.messages]);
  // While an agent is at work, the questions in the talk are held back from the notice, but
  // pending asks still count. With two open in the talk and one pending, the notice gets three
  // when idle and one while running.
  const inTalk = running ? [] : asked;

  // What `running` changes below: the thread gets a stop handler and the goals pane loses its way
  // to ask, while the composer keeps both handlers and is told the state instead. The empty state
  // doubles as the place for a read error, so that error shows where the thread has nothing else
  // to draw.
  return (
    <div ref={pane.containerRef} className="flex h-full min-h-0 bg-surface max-[1000px]:flex-col">
      <section aria-label="Conversation" className="flex min-h-0 min-w-0 flex-1 flex-col">
        <header className="@container flex h-12 shrink-0 items-center gap-1.5 border-b px-4">
          <Hash aria-hidden="true" className="size-4 text-faint" />
          <h1 className="min-w-0 truncate font-semibold">{name || 'Channel'}</h1>
          <GoalStanding goals={goals.list} named={!goals.shown} />
          <span className="flex-1" />
          <TaskAgentStatus />
          <ChannelSearchPanel projectId={projectId} channelId={channelId} onOpen={open} />
          {goals.list.length > 0 ? (
            <IconButton
              size="sm"
              label={goals.shown ? 'Hide the goal' : 'Show the goal'}
              aria-pressed={goals.shown}
              onClick={goals.toggle}
              className="-mr-1.5"
            >
              <PanelRight />
            </IconButton>
          ) : null}
        </header>
        <ChannelThread
          ref={thread}
          messages={channel.messages}
          steps={channel.steps}
          loading={channel.loading}
          earlier={{ hasMore: channel.hasEarlier, onLoad: channel.loadEarlier }}
          viewer={viewer}
          running={running}
          cwd={cwd}
          {...asks}
          onSend={withWaitingFiles(composer, say)}
          onStop={running ? channel.stop : undefined}
          onLoadStepDetail={loadStep}
          onPin={pin}
          onOpenApp={openApp}
          onOpenProjectTab={openProjectTab}
          onOpenEntity={(type, id) => router.push(entityHref(projectId, type, id))}
          onOpenRecords={(page) => router.push(recordsHref(projectId, page))}
          renderTask={(taskId) => (
            <ChannelTaskCard key={taskId} projectId={projectId} channelId={channelId} taskId={taskId} />
          )}
          empty={
            channel.error ? (
              <ErrorNote reason={channel.error} onRetry={channel.reload} />
            ) : (
              <EmptyState icon={<Hash />} title={name ? `This is # ${name}` : 'Nothing said yet'}>
                Say what you need. The project’s manager answers, plans the work, and{' '}
                {onceWorkIsPlanned(autonomy)}.
              </EmptyState>
            )
          }
        />
        <div className="mx-auto w-full max-w-[52rem] shrink-0 space-y-2 px-6 pb-4">
          {channel.askAgain ? <TryAgainOffer onTry={channel.askAgain} /> : null}
          <TaskComposer
            ref={composer}
            draft={`channel:${channelId}`}
            projectId={projectId}
            teammates={teammates}
            runOn={runOn}
            running={running}
            folder={cwd}
            placeholder={name ? `Write to your team in #${name}` : 'Write to your team'}
            onRunOnChange={runOn.setControl}
            runOnNote={runOn.note}
            onStop={channel.stop}
            onSend={channel.send}
            question={asks.question}
            notices={
              <>
                <NeedsYou
                  byEnter={asks.question !== undefined}
                  questions={[...inTalk.map(({ ask }) => ask), ...asks.pendingAsks]}
                  onOpen={() => showQuestion(thread, channel.messages, inTalk[0])}
                />
                <AtWorkElsewhere how={channel.elsewhere} steps={channel.steps} />
                <WaitingMessages
                  messages={waiting}
                  onTakeBack={(written) => composer.current?.insert(written)}
                />
              </>
            }
          />
        </div>
      </section>
      {goals.shown ? (
        <SidePane stacks label="What this channel works toward" pane={pane}>
          <ChannelGoals
            projectId={projectId}
            channelId={channelId}
            cwd={cwd}
            goals={goals.list}
            onAsk={running ? undefined : say}
          />
        </SidePane>
      ) : null}
    </div>
  );
}
