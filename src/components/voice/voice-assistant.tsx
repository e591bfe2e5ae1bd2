'use client';

import { ArrowLeft, History, Mic, MicOff, PictureInPicture2, X } from 'lucide-react';
import { usePathname } from 'next/navigation';
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useMemo, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { create } from 'zustand';
import { persist } from 'zustand/middleware';
import { agentTextInBrief } from '@/common/cards/agent-text.pure';
import type { AiRequest } from '@/common/records/ai-request';
import { wordsOnly } from '@/common/text/words-only.pure';
import { getAiAgentTaskById } from '@/src/actions/ai-agent-tasks';
import { getAiRequestsByProjectId } from '@/src/actions/ai-requests';
import { useCloudRead } from '@/src/actions/use-cloud-read';
import { useDefaultModel } from '@/src/components/agents/use-default-model';
import { closingWords } from '@/src/components/ai-tasks/ai-task-steps';
import { startAiTask } from '@/src/components/ai-tasks/start-ai-task';
import { stopAiTask } from '@/src/components/ai-tasks/use-thread-actions';
import {
  readTaskRequests,
  respondToRequest,
} from '@/src/components/conversation/questions/requests/request-routing';
import { useCollabStore } from '@/src/components/folders/collab-store';
import { IconButton, Select } from '@/src/components/kit';
import { desktopApi } from '@/src/quarn-client/desktop-api';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useProjectStore } from '@/src/stores/project';
import { createHudFeed } from './hud-feed';
import { describeAiRequest, describeTaskStatus } from './spoken.pure';
import type { VoiceTask } from './task-card';
import type { VoiceHost } from './tool-host';
import { useVoiceSession } from './use-voice-session';
import { readVoiceTask, useVoiceTasks } from './use-voice-tasks';
import { VoiceConversationView } from './voice-conversation-view';
import { VoiceHistory } from './voice-history';
import { ELEVENLABS_SUPPORTED_LANGUAGES } from './voice-orb';
import { VoiceConversationPanel } from './voice-panel';

/**
 * The select needs a value even when nobody has chosen. This one is turned into undefined before
 * it reaches the session, so it never counts as a language code.
 */
const ANY_LANGUAGE = 'any';

/**
 * The choice is kept in the browser's storage under the name below and survives a reload. Under
 * another name, what people have chosen so far would no longer be found.
 */
const useVoiceChoices = create<{ language: string; setLanguage: (language: string) => void }>()(
  persist((set) => ({ language: ANY_LANGUAGE, setLanguage: (language) => set({ language }) }), {
    name: 'brimlet-voice',
  }),
);

/** Other systems come without pictures of flags. */
const hasFlags = navigator.platform.startsWith('Mac');

const LANGUAGES = [
  { value: ANY_LANGUAGE, label: 'Its own language' },
  ...ELEVENLABS_SUPPORTED_LANGUAGES.map(({ code, label, flag }) => ({
    value: code,
    label: hasFlags ? `${flag} ${label}` : label,
  })),
];

/**
 * An object stands for one earlier conversation, and `typeof place === 'object'` is how the panel
 * tells it from the two words. The arrow leads to 'talk' from everywhere, also from a conversation
 * that was picked in the history.
 */
type Place = 'talk' | 'history' | { conversation: string };

/** Talking to Brimlet, beside whatever page is open. A conversation goes on while its panel is closed. */
export function VoiceAssistant({
  open,
  opener,
  presses,
  onClose,
  onStatus,
}: {
  open: boolean;
  opener: RefObject<HTMLElement | null>;
  /**
   * A running count, of which only a change matters: going from 3 to 4 is one press. With 0 at the
   * start nothing happens.
   */
  presses: number;
  onClose: () => void;
  onStatus: (status: string | null) => void;
}) {
  const projectId = useProjectStore(({ id }) => id);
  const { language, setLanguage } = useVoiceChoices();
  // In the order of their creation, which decides what counts as the latest task. Ids are only
  // ever added, so a later conversation still knows the tasks of the one before.
  const [taskIds, setTaskIds] = useState<readonly string[]>([]);
  const [place, setPlace] = useState<Place>('talk');
  // These hooks form a circle: the ids give the tasks, the tasks feed the host and the bar, the
  // session works with the host, and a task that it creates comes back as another id.
  const tasks = useVoiceTasks(taskIds);
  const host = useVoiceHost(tasks, taskIds);
  const follow = useHudFeed(tasks);
  const session = useVoiceSession({
    host,
    language: language === ANY_LANGUAGE ? undefined : language,
    onTaskCreated: ({ id }) => {
      follow(id);
      // Built on the list as it is by then: two tasks that are created before the next render both
      // stay in it.
      setTaskIds((known) => [...known, id]);
    },
  });
  const { isConnected, isConnecting, isSpeaking, micMuted, error, toggle } = session;
  useNews(session, host, tasks);

  // An effect event sees the connection as it is at the press. Were that state a dependency of the
  // effect below, connecting would run the effect, too.
  const talk = useEffectEvent(() => {
    setPlace('talk');
    // Only a press that finds no conversation, made while another window has the focus, brings up
    // the floating bar: the panel can't be seen from there.
    if (!isConnected && !isConnecting && !document.hasFocus()) void desktopApi()?.voiceHudOpen();
    toggle();
  });
  // The last count that was acted on. When presses goes from 0 to 1, talk runs once and 1 is kept
  // here; if the effect runs again with 1, as in React's strict mode, it returns, and the
  // conversation isn't toggled back.
  const pressed = useRef(0);
  useEffect(() => {
    if (presses === pressed.current) return;
    pressed.current = presses;
    talk();
  }, [presses]);

  // Muted goes before speaking: while the agent talks to somebody whose microphone is off, the
  // status is still "Muted".
  const live = micMuted ? 'Muted' : isSpeaking ? 'Speaking' : 'Listening';
  const status = isConnecting ? 'Connecting' : isConnected ? live : null;
  // The parent may pass a new function with each render. Only another status is told, not another
  // function.
  const tell = useEffectEvent(onStatus);
  useEffect(() => tell(status), [status]);

  const panel = useRef<HTMLElement>(null);
  useEffect(() => {
    // Its button is far away from it for a keyboard. The shortcut leaves everybody where they write.
    if (open && document.activeElement === opener.current) panel.current?.focus();
  }, [open, opener]);

  // This has to stay below all hooks, which React wants in the same order every time. They go on
  // running while the panel is closed, and with them the conversation, its tasks and its news.
  if (!open) return null;
  // In the body, no ancestor that clips or transforms its content can cut off or shift the fixed
  // panel.
  return createPortal(
    <aside
      ref={panel}
      tabIndex={-1}
      aria-label="Talk to Brimlet"
      className="fixed top-13 right-3 bottom-3 z-30 flex max-h-[46rem] w-[23rem] max-w-[calc(100vw-1.5rem)] animate-brimlet-in flex-col overflow-hidden rounded-xl bg-raised shadow-lg outline-none"
    >
      <header className="flex h-11 shrink-0 items-center gap-1 border-b pr-2 pl-4">
        {place === 'talk' ? null : (
          <Tool label="Back to the conversation" onClick={() => setPlace('talk')}>
            <ArrowLeft aria-hidden="true" />
          </Tool>
        )}
        <h2 className="min-w-0 flex-1 truncate font-medium">
          {place === 'talk' ? 'Talk to Brimlet' : 'Earlier conversations'}
        </h2>
        {isConnected ? (
          <Tool
            label={micMuted ? 'Unmute the microphone' : 'Mute the microphone'}
            onClick={() => session.mute(!micMuted)}
          >
            {micMuted ? <MicOff aria-hidden="true" /> : <Mic aria-hidden="true" />}
          </Tool>
        ) : null}
        <Tool label="Show over other windows" onClick={() => void desktopApi()?.voiceHudOpen()}>
          <PictureInPicture2 aria-hidden="true" />
        </Tool>
        <Tool label="Earlier conversations" onClick={() => setPlace('history')}>
          <History aria-hidden="true" />
        </Tool>
        <Tool label="Close" onClick={onClose}>
          <X aria-hidden="true" />
        </Tool>
      </header>
      {place === 'talk' ? (
        <>
          <VoiceConversationPanel
            transcripts={session.transcripts}
            tasks={tasks}
            error={error}
            micMuted={micMuted}
            isConnected={isConnected}
            isConnecting={isConnecting}
            isSpeaking={isSpeaking}
            onToggleVoice={toggle}
          />
          {isConnected || isConnecting ? null : (
            <footer className="flex shrink-0 items-center justify-between gap-3 border-t px-4 py-2.5">
              <span className="text-muted-foreground">Speaks</span>
              <Select
                aria-label="Language"
                className="w-44"
                value={language}
                onChange={setLanguage}
                options={LANGUAGES}
              />
            </footer>
          )}
        </>
      ) : null}
      {place === 'history' ? (
        <div className="min-h-0 flex-1 overflow-y-auto p-2">
          <VoiceHistory
            projectId={projectId}
            currentId={session.conversationId}
            onSelect={(conversation) => setPlace({ conversation })}
          />
        </div>
      ) : null}
      {typeof place === 'object' ? <VoiceConversationView conversationId={place.conversation} /> : null}
    </aside>,
    document.body,
  );
}

const Tool = ({ label, onClick, children }: { label: string; onClick: () => void; children: ReactNode }) => (
  <IconButton size="xs" label={label} onClick={onClick}>
    {children}
  </IconButton>
);

/** What the voice agent's tools get to see and do of the app. */
function useVoiceHost(tasks: readonly VoiceTask[], taskIds: readonly string[]): VoiceHost {
  const projectId = useProjectStore(({ id }) => id);
  const folder = useCollabStore(({ rootPath }) => rootPath);
  // The folder goes to the host on these pages alone. Elsewhere, or while none is open,
  // `directory` is undefined.
  const isCollab = usePathname().startsWith('/collab');
  const { status } = useBridgeStatus();
  // The last task that could be read. If the ids are a and b, and b was deleted, this is a. Before
  // the first read there is none, and the host has null and empty lists.
  const latest = tasks.at(-1);
  return {
    projectId,
    model: useDefaultModel(),
    deviceId: status?.deviceId,
    platform: status?.platform,
    directory: (isCollab && folder) || undefined,
    task: latest?.task ?? null,
    steps: latest?.steps ?? [],
    artifacts: latest?.artifacts ?? [],
    readTask: readVoiceTask,
    // Goes by the ids and not by the tasks that were read, so a task that was just created is
    // asked about, too.
    readRequests: () => readPending(projectId, taskIds),
    respond: (id, response) => respondToRequest(id, response),
    startTask: (request, onCreated) => startAiTask(request, onCreated),
    // Stopping takes the whole task, which is read anew by its id. If that read fails, the promise
    // rejects and nothing is stopped.
    stopTask: async (id) => stopAiTask(await getAiAgentTaskById(id)),
  };
}

/** What agents wait for: in the cloud for all of the project, on this computer for the tasks of this conversation. */
async function readPending(projectId: string, taskIds: readonly string[]): Promise<readonly AiRequest[]> {
  // One failed read fails them all. A list with a part missing would otherwise pass for everything
  // that is waiting.
  const lists = await Promise.all([
    projectId ? getAiRequestsByProjectId(projectId, 'pending') : [],
    ...taskIds.map(readTaskRequests),
  ]);
  const waiting = lists.flat().filter(({ status }) => status === 'pending');
  // A request can be in the cloud's list and in that of its task. The later copy wins and keeps
  // the earlier place: a, b and then b, c become a, b, c.
  return [...new Map(waiting.map((request) => [request.id, request])).values()];
}

/** Answers how to name a task whose progress is to be shown over the other windows. */
function useHudFeed(tasks: readonly VoiceTask[]): (taskId: string) => void {
  // Made once and kept for as long as the component lives, so that `follow` and the effect below
  // speak to the same feed in every render.
  const [feed] = useState(() =>
    createHudFeed(
      (content) =>
        void desktopApi()
          ?.voiceHudContent(content)
          .catch(() => {}),
    ),
  );
  useEffect(() => {
    for (const { task, steps, artifacts } of tasks) {
      feed.onSteps(task, steps);
      feed.onArtifacts(task, artifacts);
    }
  }, [feed, tasks]);
  return feed.follow;
}

const ASKED_EVERY_MS = 5_000;
/**
 * A task in another state yields no line, so nothing is said while it is merely being worked on.
 */
const WORTH_TELLING = ['completed', 'failed', 'waiting_human'];

/** Where a task stands, and what its agent closed with. */
function outcomeOf(task: VoiceTask['task'], steps: VoiceTask['steps']): string {
  const answer = wordsOnly(agentTextInBrief(closingWords(steps).closing?.description));
  // Without a closing answer the second part is empty and filtered out, which leaves the status
  // alone, with no space after it.
  return [describeTaskStatus(task, steps), answer && `Its agent answered: ${answer}`]
    .filter(Boolean)
    .join(' ');
}

/** Has the agent say what a task came to, and what other agents ask. */
function useNews(
  session: Pick<ReturnType<typeof useVoiceSession>, 'isConnected' | 'isComingBack' | 'announce'>,
  host: VoiceHost,
  tasks: readonly VoiceTask[],
): void {
  const talking = session.isConnected;
  // Agents on this computer are asked task by task.
  const asked = [host.projectId, ...tasks.map(({ task }) => task.id)].join(' ');
  const { data: requests } = useCloudRead(talking ? `ai-requests ${asked}` : null, host.readRequests, {
    about: { kind: 'ai-requests' },
    refreshMs: ASKED_EVERY_MS,
    refetchIntervalInBackground: true,
  });
  // The id joins task and status, so one task can be news more than once: "t1 waiting_human" and
  // later "t1 completed" are each told. The same pair isn't told twice in one talk.
  const outcomes = useMemo(
    () =>
      tasks
        .filter(({ task }) => WORTH_TELLING.includes(task.status))
        .map(({ task, steps }) => [`${task.id} ${task.status}`, outcomeOf(task, steps)] as const),
    [tasks],
  );
  // Undefined until the first answer is there, and not an empty list: that would count as the
  // first look, and every question that had long been waiting would then be read out as new.
  const questions = useMemo(
    () => requests?.map((request) => [request.id, describeAiRequest(request)] as const),
    [requests],
  );
  // Outcomes belong to the talk, whatever project is open. Questions have the project as their
  // place, so after a change of project those already waiting there are taken in silently.
  useNewcomers(talking ? 'this talk' : null, outcomes, session);
  useNewcomers(talking ? host.projectId : null, questions, session);
}

/**
 * Tells what comes to a list after the first look at it. Another `place` is looked at anew; what came while a line that
 * dropped was connected again is told then.
 */
function useNewcomers(
  place: string | null,
  list: readonly (readonly [id: string, words: string])[] | undefined,
  { isComingBack, announce }: Pick<ReturnType<typeof useVoiceSession>, 'isComingBack' | 'announce'>,
): void {
  // What has been seen at which place. Null means that the next list is a first look.
  const known = useRef<{ place: string; ids: ReadonlySet<string> } | null>(null);
  const tell = useEffectEvent(() => {
    // Has to come before the return below, which also leaves on a null place. A talk that is over
    // is forgotten; while a dropped line is coming back, the ids stay, and what is missing among
    // them gets told afterwards.
    if (place === null && !isComingBack()) known.current = null;
    if (place === null || !list) return;
    const before = known.current?.place === place ? known.current.ids : null;
    // Ids are added and never replaced. After [a] in silence, [a, b] tells b; if a then leaves the
    // list and returns, it is still known and stays untold.
    known.current = { place, ids: new Set([...(before ?? []), ...list.map(([id]) => id)]) };
    for (const [id, words] of list) if (before && !before.has(id)) announce(words);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: these are what can bring news
  useEffect(() => tell(), [place, list]);
}
