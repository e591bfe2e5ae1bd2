'use client';

import { Paperclip } from 'lucide-react';
import { Fragment, useMemo, useRef, useState } from 'react';
import { readAgentText } from '@/common/cards/agent-text.pure';
import { toAgentAsk } from '@/common/cards/ai-request';
import { to } from '@/common/daemon/routes';
import { fileNameOf, pathOfFileAddress } from '@/common/files/path-text.pure';
import { wordsOfPrompt } from '@/common/mentions/context-block.pure';
import { isImageMention } from '@/common/mentions/mention-tokens.pure';
import type { AiAgentTask, TaskArtifact, TaskStep } from '@/common/records/ai-agent-task';
import type { AiRequest } from '@/common/records/ai-request';
import { taskTitle } from '@/common/tasks/ai-agent-task';
import { isSaid } from '@/common/tasks/ai-task-talk.pure';
import { isLive } from '@/common/tasks/thread-status.pure';
import { useAgentSetup } from '@/src/components/agents/use-agent-setup';
import { useLocalAgents } from '@/src/components/agents/use-local-agents';
import { Picture } from '@/src/components/common/picture';
import { AtWorkElsewhere } from '@/src/components/composer/composer-notices';
import { SentPrompt } from '@/src/components/composer/sent-prompt';
import {
  AiRequestCard,
  type AiRequestCardProps,
} from '@/src/components/conversation/questions/requests/ai-request-card';
import { AskCreateAppCard } from '@/src/components/conversation/thread/ask-create-app-card';
import { MessageText } from '@/src/components/conversation/thread/message-text';
import { useCreateAskedApp } from '@/src/components/conversation/use-create-app';
import { deduplicateArtifacts } from '@/src/components/files/merge-artifacts.pure';
import { useFreshMedia } from '@/src/components/files/use-fresh-media';
import { LocalArtifactGrid } from '@/src/components/folders/local-artifact-card';
import { Button, cn, ErrorNote, Spinner } from '@/src/components/kit';
import { useQuarnFetch } from '@/src/quarn-client/use-quarn';
import { AiTaskSteps, isNote, partedByAnswers } from './ai-task-steps';
import { CloudArtifactTile, isAtHand } from './cloud-artifact-tile';
import type { DrawerFile } from './file-preview-drawer';
import { isRecording, RecordingCard } from './recording-card';
import { namesModel, RunsOn } from './runs-on';
import { AskAgain } from './task-talk';
import { WorkflowOriginCard } from './workflow-node-card';

/**
 * Steps stand in the order they happened: `Standing` searches from the end for the last thing
 * said.
 */
export interface TaskRecords {
  task: AiAgentTask;
  steps: readonly TaskStep[];
  artifacts?: readonly TaskArtifact[];
}

export interface AiTaskEntryProps extends TaskRecords {
  requests: readonly AiRequest[];
  /**
   * Without it no request is drawn as a card, and the steps aren't divided by requests either.
   */
  onRespondToRequest?: AiRequestCardProps['onRespond'];
  onCancelRequest?: AiRequestCardProps['onCancel'];
  onOpenArtifact?: (artifact: DrawerFile) => void;
  activeArtifactId?: string | null;
  /** An answer to an agent's card was recorded. */
  onAnswered?: () => void;
  /** Nothing else on the page says which model works on it; its steps name the agent. */
  showsModel?: boolean;
}

/**
 * A default that stays the same array, so the memos on `artifacts` hold between renders of a task
 * that has none.
 */
const NOTHING: readonly never[] = [];

/** One task of a thread: what was asked, what its agents did and made, and what they still want to know. */
export function AiTaskEntry({
  task,
  steps,
  artifacts = NOTHING,
  requests,
  onRespondToRequest,
  onCancelRequest,
  onOpenArtifact,
  activeArtifactId,
  onAnswered,
  showsModel = false,
}: AiTaskEntryProps) {
  // Split in two further down: what `isAtHand` accepts goes to the local grid, the others become
  // cloud tiles. The heading counts both, so two at hand and one in the cloud read as 3.
  const made = useMemo(() => deduplicateArtifacts(artifacts), [artifacts]);
  const others = made.filter((item) => !isAtHand(item));
  // Built from all artifacts, before duplicates are dropped, with the local path taken from each
  // address. The memo hands the hook below the same array until the artifacts change.
  const files = useMemo(
    () => artifacts.map(({ id, url }) => ({ id, local_path: pathOfFileAddress(url) })),
    [artifacts],
  );
  // The task's id is passed just while it is live.
  useFreshMedia(files, false, isLive(task) ? task.id : '');
  // Joins the grid's two arguments into the one file that `onOpenArtifact` takes. It stays
  // undefined without that handler, so the grid gets no click handler either.
  const showLocal =
    onOpenArtifact && ((artifact: TaskArtifact, copy?: string) => onOpenArtifact({ ...artifact, copy }));
  // Each part holds the steps before a request and the request itself; `rest` holds the steps
  // after the last part. Steps in a part are drawn as settled even while the task is live, and
  // those in `rest` settle when it ends. A request that got no part is drawn at the end of the
  // entry; it is found by comparing objects, so the parts must carry the very objects from
  // `requests`.
  const { parts, rest } = partedByAnswers(steps, onRespondToRequest ? requests : NOTHING);
  // Used both between the steps and for the list at the end, which is why the cards carry keys. It
  // gives nothing without a respond handler.
  const question = (request: AiRequest) =>
    onRespondToRequest &&
    (request.type === 'create_app' ? (
      <AskedApp key={request.id} request={request} task={task} onRespond={onRespondToRequest} />
    ) : (
      <AiRequestCard
        key={request.id}
        request={request}
        onRespond={onRespondToRequest}
        onCancel={onCancelRequest}
      />
    ));
  return (
    <section aria-label={taskTitle(task)} className="space-y-4">
      {task.workflow_execution_id ? <WorkflowOriginCard executionId={task.workflow_execution_id} /> : null}
      <div className="space-y-2 rounded-lg bg-muted px-4 py-3">
        {task.metadata?.ask_replies ? (
          <MessageText byAgent={false} content={task.task} />
        ) : (
          <SentPrompt
            content={task.task}
            icons={task.metadata?.inline_icons}
            // The card of its workflow or recording says what it is about.
            isShort={Boolean(task.workflow_execution_id) || task.files.some(isRecording)}
          />
        )}
        <GivenFiles task={task} onOpen={onOpenArtifact} />
      </div>
      {showsModel && (steps.length === 0 || namesModel(task)) ? <RunsOn task={task} /> : null}
      {parts.map(({ before, request }) => (
        <Fragment key={request.id}>
          <AiTaskSteps task={task} steps={before} settled onAnswered={onAnswered} />
          {question(request)}
        </Fragment>
      ))}
      <AiTaskSteps task={task} steps={rest} settled={!isLive(task)} onAnswered={onAnswered} />
      <Standing task={task} steps={steps} />
      {isLive(task) && task.provider === 'local' ? <Whereabouts task={task} steps={steps} /> : null}
      {made.length > 0 ? (
        <h3 className="font-medium text-sm">
          Deliverables <span className="font-normal text-faint text-xs">{made.length}</span>
        </h3>
      ) : null}
      <LocalArtifactGrid artifacts={made.filter(isAtHand)} onArtifactClick={showLocal} />
      {others.length > 0 ? (
        <div className="grid items-start gap-2 sm:grid-cols-2">
          {others.map(({ artifact, r2Url }) => (
            <CloudArtifactTile
              key={artifact.id}
              artifact={artifact}
              copy={r2Url}
              active={artifact.id === activeArtifactId}
              onOpen={onOpenArtifact}
            />
          ))}
        </div>
      ) : null}
      <AskAgain taskId={task.id} />
      {requests.filter((request) => parts.every((part) => part.request !== request)).map(question)}
    </section>
  );
}

/** An agent on this computer can't add an app to the project; the owner's yes does. */
function AskedApp({
  request,
  task,
  onRespond,
}: Pick<AiRequestCardProps, 'request' | 'onRespond'> & { task: AiAgentTask }) {
  // The app is created in the task's own project. The words of the request, without their context,
  // become its description and replace one that the card passes, because they are spread last.
  const create = useCreateAskedApp(task.project_id);
  // The assertion counts on `question` above, which sends just requests of type `create_app` here.
  const ask = toAgentAsk(request)!;
  return (
    <AskCreateAppCard
      ask={ask}
      onCreateApp={(app) => create({ ...app, description: wordsOfPrompt(task.task).trim() })}
      onAnswer={(response) => onRespond(ask.id, { response })}
    />
  );
}

/**
 * Looks at the cards inside a step's text, since a step has no field of its own for this.
 */
const tellsOfError = ({ description }: TaskStep) =>
  readAgentText(description).cards.some(({ kind }) => kind === 'error');

/** Where a task stands, as far as its steps don't show it. */
function Standing({ task, steps }: Pick<TaskRecords, 'task' | 'steps'>) {
  const { status, error_message: reason } = task;
  // Searched from the end, and among spoken steps alone, so a tool step after the last words
  // doesn't hide them. When nothing was said it is undefined, and a failed task shows its error
  // note.
  const last = steps.findLast(isSaid);
  // A status without a case here, such as `completed`, falls through to null and shows nothing.
  switch (status) {
    case 'failed':
      // Brimlet says in the talk, too, why a turn failed, or puts it onto a card. What was said before is about an earlier try.
      if (last && (last.description === reason || tellsOfError(last))) return null;
      // `||` rather than `??`, so that an empty reason gets the fallback sentence too.
      return <ErrorNote reason={reason || 'The task failed, and nothing says why.'} />;
    case 'cancelled':
      return <p className="text-muted-foreground">Stopped</p>;
    // Shares the spinner with `in_progress`: a task can wait for one answer while it is still
    // unfinished.
    case 'waiting_human':
    case 'in_progress':
      // A running step already shows that work goes on, so the spinner appears just when there is
      // none. Notes don't count as such a step: with a single note in progress, the spinner stays.
      return steps.some((step) => step.status === 'in_progress' && !isNote(step)) ? null : (
        <Spinner label={task.current_step || 'Working on it...'} />
      );
    case 'pending':
      return <WaitingForAgent />;
  }
  return null;
}

/** An agent of another computer works on it, and is answered there. */
function Whereabouts({ task, steps }: Pick<TaskRecords, 'task' | 'steps'>) {
  // Asks this computer's daemon about the run. The entry mounts this for live local tasks alone,
  // so both refs below begin at false again once a task has ended and is live anew.
  const { data, refreshing } = useQuarnFetch(to('/tasks/:taskId/run', { taskId: task.id }));
  // A ref, set while rendering, so the same render can already use it. It never goes back to
  // false, and a later refresh therefore doesn't make the notice flicker.
  const isKnown = useRef(false);
  // What was read before the task was tried again is about the earlier try.
  if (data && !refreshing) isKnown.current = true;
  // Remembers a run seen here even after `active` turns false. Without it, the notice would name
  // another computer in the moment between the end of the run and the task's new status.
  const wasHere = useRef(false);
  if (data?.active) wasHere.current = true;
  // One that ends here is gone a moment before its task says so.
  if (!isKnown.current || wasHere.current) return null;
  // `String` makes the type a text in each case; a step without metadata gets the word
  // "undefined".
  const own = steps.map(({ status, metadata }) => ({ status, ref_type: String(metadata?.ref_type) }));
  return <AtWorkElsewhere how="working" steps={own} />;
}

/** Where this computer has no agent, it may wait for ever. */
function WaitingForAgent() {
  // The button waits for `resolved`: before that an empty list may just mean that the agents
  // weren't read yet.
  const { resolved, connected } = useLocalAgents();
  // `dialog` is drawn outside the button's condition, so an open one stays when an agent connects
  // and the button goes.
  const { setUp, dialog } = useAgentSetup();
  return (
    <div className="flex items-center gap-2 text-muted-foreground">
      <p>Waiting for an agent</p>
      {resolved && connected.length === 0 ? (
        <Button size="xs" variant="outline" onClick={() => setUp()}>
          Connect an agent
        </Button>
      ) : null}
      {dialog}
    </div>
  );
}

/** What came with the request. */
function GivenFiles({ task, onOpen }: { task: AiAgentTask; onOpen?: (file: DrawerFile) => void }) {
  const { files } = task;
  if (files.length === 0) return null;
  // Matches at the start of a word in either case: "Workflows" counts, "subworkflow" doesn't.
  const showsWorkflow = /\bworkflow/i.test(task.task);
  // This and `others` use the same test, one negated, so each file is shown exactly once.
  const recordings = files.filter(isRecording);
  const others = files.filter((file) => !isRecording(file));
  return (
    <>
      {recordings.map((file) => (
        <RecordingCard key={file.url} file={file} showsWorkflow={showsWorkflow} isLive={isLive(task)} />
      ))}
      <ul className="flex flex-wrap gap-1.5 empty:hidden">
        {others.map((file) => (
          <GivenFile key={file.url} file={file} onOpen={onOpen} />
        ))}
      </ul>
    </>
  );
}

function GivenFile({
  file: { url, name, description },
  onOpen,
}: {
  file: NonNullable<AiAgentTask['files']>[number];
  onOpen?: (file: DrawerFile) => void;
}) {
  // Set when the picture fails to load, and kept while the file is mounted: it then shows as a
  // paperclip with its title, and loading isn't tried again.
  const [broken, setBroken] = useState(false);
  // The first that isn't empty wins. With an empty name and the description "Floor plan", the
  // title is "Floor plan", and the address isn't looked at.
  const title = name || description || fileNameOf(url) || 'File';
  // The name is judged first and the address just when the name is empty.
  const isPicture = !broken && isImageMention({ type: 'file', value: name || url });
  return (
    <li className="min-w-0 max-w-full">
      <button
        type="button"
        disabled={!onOpen}
        title={description || title}
        onClick={() => onOpen?.({ id: url, name: title, url })}
        className={cn(
          'bm-focus flex max-w-full items-center gap-1.5 overflow-hidden rounded-md border bg-surface text-xs enabled:hover:border-input',
          !isPicture && 'px-2 py-1',
        )}
      >
        {isPicture ? (
          <Picture
            src={url}
            alt={title}
            onError={() => setBroken(true)}
            className="h-32 max-w-50 object-cover"
          />
        ) : (
          <>
            <Paperclip aria-hidden="true" className="size-3 shrink-0 text-faint" />
            <span className="truncate">{title}</span>
          </>
        )}
      </button>
    </li>
  );
}
