'use client';

import { Plus } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef } from 'react';
import { toast } from 'sonner';
import { fileNameOf } from '@/common/files/path-text.pure';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { messageOf } from '@/common/text/error-message.pure';
import { allOf } from '@/common/text/title-case.pure';
import { modelOfTask } from '@/src/components/ai-tasks/start-ai-task';
import { TaskThreadLog } from '@/src/components/ai-tasks/thread-log';
import { useThreadQuestion } from '@/src/components/ai-tasks/thread-question';
import { useThreadActions } from '@/src/components/ai-tasks/use-thread-actions';
import { moveDraftFiles } from '@/src/components/common/draft-files';
import { moveDraft } from '@/src/components/common/drafts';
import type { ComposerHandle } from '@/src/components/composer/composer-field';
import { PromptInputProvider, useSharedPrompt } from '@/src/components/composer/prompt-input';
import { isWorking, useAiTask } from '@/src/components/conversation/use-ai-task';
import { ChatComposer } from '@/src/components/floating-chat/chat-composer';
import { useTaskFiles } from '@/src/components/floating-chat/use-task-files';
import { saveFile } from '@/src/components/folders/collab-files';
import { type CollabOpenFile, useCollabStore } from '@/src/components/folders/collab-store';
import { Button, ErrorNote, Spinner } from '@/src/components/kit';
import { VoiceConversationView } from '@/src/components/voice/voice-conversation-view';
import { useBrimletOrganizationStore } from '@/src/stores/organization';
import { useProjectStore } from '@/src/stores/project';
import { CollabEmptyState } from './collab-empty-state';
import { CollabHistory } from './collab-history';

/** An agent that works on the open folder, and all it was asked before. */
export function CollabChatPanel() {
  const taskId = useCollabStore(({ selectedCollabTaskId }) => selectedCollabTaskId);
  const voiceId = useCollabStore(({ selectedVoiceId }) => selectedVoiceId);
  const rootPath = useCollabStore((store) => store.rootPath);
  const projectId = useProjectStore(({ id }) => id);
  const organizationId = useBrimletOrganizationStore(({ id }) => id) || null;
  // Held above the keyed provider and the keyed thread, so a change of folder or task, which
  // mounts those anew, doesn't reset this hook.
  const uploads = useTaskFiles(organizationId, 'collab_file', 'collab files');
  // The key of a draft: in project "p1" it is "collab p1 " without a folder and "collab p1 /a"
  // with the folder "/a". Both are equal as long as no folder is open, and then the effects below
  // have nothing to move.
  const begun = `collab ${projectId} `;
  const draft = begun + (rootPath ?? '');
  // What was begun without a folder goes along to the one that is opened: the files before its field reads its own.
  useLayoutEffect(() => {
    if (draft !== begun) moveDraftFiles(begun, draft);
  }, [begun, draft]);
  // The words follow in an ordinary effect, which React runs after the layout effects of the same
  // commit and after the effects of the children.
  useEffect(() => {
    if (draft !== begun) moveDraft(begun, draft);
  }, [begun, draft]);
  // A voice conversation goes before a selected task. This return has to stay below all hooks, as
  // React needs them in the same order at each render.
  if (voiceId) {
    return (
      <div className="flex h-full flex-col">
        <Header title="Voice conversation" />
        <VoiceConversationView key={voiceId} conversationId={voiceId} />
      </div>
    );
  }
  // Each folder has its own words on the way.
  return (
    <PromptInputProvider key={rootPath} draft={draft}>
      {taskId ? <Thread key={taskId} taskId={taskId} uploads={uploads} /> : <NewTask uploads={uploads} />}
    </PromptInputProvider>
  );
}

type Uploads = ReturnType<typeof useTaskFiles>;

/**
 * Shown while no task is selected. Once the composer reports the task it created, that one is
 * selected, and the panel puts `Thread` in the place of this.
 */
function NewTask({ uploads }: { uploads: Uploads }) {
  const projectId = useProjectStore(({ id }) => id) || null;
  const folder = useCollabStore(({ rootPath }) => rootPath);
  const select = useCollabStore(({ setSelectedCollabTaskId }) => setSelectedCollabTaskId);
  // Joins the two halves: a suggestion from the empty state is filled into the composer through
  // this handle.
  const field = useRef<ComposerHandle>(null);
  return (
    <div className="flex h-full flex-col">
      <Header title="New task" />
      <div className="grid min-h-0 flex-1 place-items-center overflow-y-auto [container-type:size]">
        <CollabEmptyState projectId={projectId} onSuggest={(prompt) => field.current?.fill(prompt)} />
      </div>
      <div className="mx-auto w-full max-w-[46rem] shrink-0">
        <UnsavedFiles />
        <ChatComposer
          ref={field}
          uploads={uploads}
          folder={folder}
          isCollab
          projectId={projectId}
          onSending={saveOpenFiles}
          onCreated={({ id }) => select(id)}
        />
      </div>
    </div>
  );
}

function Thread({ taskId, uploads }: { taskId: string; uploads: Uploads }) {
  const thread = useAiTask(taskId);
  const field = useRef<ComposerHandle>(null);
  const { task, entries, reload, error } = thread;
  const actions = useThreadActions(reload);
  const question = useThreadQuestion(thread.requests, reload);
  const select = useCollabStore(({ setSelectedCollabTaskId }) => setSelectedCollabTaskId);
  const projectId = useProjectStore(({ id }) => id);
  // Both ids must be known. While the task or the project is still loading this is false, so a
  // remembered selection isn't dropped too early.
  const isElsewhere = Boolean(task && projectId && task.project_id !== projectId);
  // Other errors than a 404 keep the selection, so that one can retry from the note below.
  useEffect(() => {
    // Remembered from another project, or deleted since.
    if (isElsewhere || error?.status === 404) select(null);
  }, [isElsewhere, error, select]);

  // An error is shown here only as long as there is no task; with one loaded, the thread stays in
  // view. What follows takes the last entry without a check, so `entries` must hold at least one
  // whenever `task` is set.
  if (!task) {
    return (
      <div className="grid h-full place-items-center p-4">
        {error ? <ErrorNote reason={error.message} onRetry={reload} /> : <Spinner label="Loading..." />}
      </div>
    );
  }
  const stop = async () => {
    await actions
      .stop(entries)
      .catch((reason) => toast.error('Failed to cancel task', { description: messageOf(reason) }));
    // Also reached when stopping failed, since the `catch` above has turned the failure into a
    // toast.
    reload();
  };
  // The composer gets the project of the task itself, not the one in the store, and the model of
  // the latest entry as its usual one. It counts as running while any entry works, not just the
  // last. A question is held back until the follow-ups are loaded.
  return (
    <div className="flex h-full flex-col">
      <Header title={taskTitle(task)} />
      <TaskThreadLog
        thread={thread}
        composer={field}
        className="mx-auto w-full max-w-[46rem] space-y-6 px-4 pt-4"
      />
      <div className="mx-auto w-full max-w-[46rem] shrink-0">
        <UnsavedFiles />
        <ChatComposer
          ref={field}
          uploads={uploads}
          projectId={task.project_id}
          primaryTask={task}
          usualModel={modelOfTask(entries.at(-1)!.task)}
          question={thread.isLoadingFollowUps ? null : question}
          running={entries.some(({ task }) => isWorking(task))}
          onStop={stop}
          onSending={saveOpenFiles}
          onCreated={thread.onSent}
        />
      </div>
    </div>
  );
}

/**
 * Shared by the saving and by the notice above the composer, so both go by the same rule for what
 * is unsaved.
 */
const unsavedOf = (files: readonly CollabOpenFile[]) => files.filter(({ isDirty }) => isDirty);
const namesOf = (files: readonly CollabOpenFile[]) =>
  allOf(files.map(({ relativePath }) => `“${fileNameOf(relativePath)}”`));

/** An agent reads what lies on the disk, and is asked about what its owner sees in the editor beside it. */
async function saveOpenFiles(): Promise<void> {
  // Read from the store at the moment of sending, not from a render, so edits made since the last
  // render count too.
  const files = unsavedOf(useCollabStore.getState().openFiles);
  // The files are saved side by side. `Promise.all` keeps their order, by which the next line
  // matches each outcome to its file; a file without an outcome counts as not saved.
  const outcomes = await Promise.all(files.map(({ id }) => saveFile(id)));
  const left = files.filter((_, at) => !outcomes[at]?.saved);
  if (left.length === 0) return;
  // A failed save only warns. The promise still resolves, and its caller learns nothing of the
  // files that are left.
  toast.warning(`Your agent doesn’t see your changes to ${namesOf(left)}: they couldn’t be saved.`, {
    description: 'Press “Save” beside the text to see why.',
  });
}

function UnsavedFiles() {
  // Needs the `PromptInputProvider` of the panel around it, as the text being typed comes from
  // there.
  const { text } = useSharedPrompt();
  // The filter stands outside the selector, which so returns the store's own array and not a new
  // one at each call.
  const files = unsavedOf(useCollabStore(({ openFiles }) => openFiles));
  // With only spaces typed there is nothing to send, so nothing is announced either.
  if (!text.trim() || files.length === 0) return null;
  return (
    <p role="status" className="px-4 pb-1 text-muted-foreground text-xs">
      Saved when you send this: {namesOf(files)}
    </p>
  );
}

function Header({ title }: { title: string }) {
  // Taken without a selector, so the header follows the store as a whole. “New task” also shows
  // during a voice conversation, which the panel puts before tasks: to lead out of it,
  // `setSelectedCollabTaskId(null)` has to clear `selectedVoiceId` as well.
  const { selectedCollabTaskId, selectedVoiceId, setSelectedCollabTaskId } = useCollabStore();
  return (
    <header className="flex h-9 shrink-0 items-center gap-1 border-b pr-1.5 pl-4">
      <h2 className="min-w-0 flex-1 truncate font-medium" title={title}>
        {title}
      </h2>
      {selectedCollabTaskId || selectedVoiceId ? (
        <Button size="xs" variant="ghost" onClick={() => setSelectedCollabTaskId(null)}>
          <Plus aria-hidden="true" />
          New task
        </Button>
      ) : null}
      <CollabHistory />
    </header>
  );
}
