/*
 * Stacks what the owner can act on below the conversation: the review of finished work, a retry,
 * suggestions, and the message field with its notices. One page state feeds it all and is handed
 * whole to `Review` and `Notices`, which take from it what they need. They share the composer's
 * ref: a suggestion fills the field, a message taken back is inserted, and a change request that
 * couldn't be posted goes to `keepUnsent` with it. What is done in the review or the notices goes
 * back through the page's talk, plan and panel.
 */
import { isParked } from '@/common/tasks/task-vocabulary.pure';
import { AutonomyPicker } from '@/src/components/composer/autonomy-picker';
import {
  AtWorkElsewhere,
  ContinueWork,
  NeedsYou,
  ParkedPlan,
  WaitingMessages,
} from '@/src/components/composer/composer-notices';
import { TaskComposer } from '@/src/components/composer/task-composer';
import { keepUnsent } from '@/src/components/composer/unsent';
import { ErrorNote, Spinner, scrollSideways } from '@/src/components/kit';
import { isUnfoughtProblem } from '@/src/components/tasks/task-presentation.pure';
import { TryAgain } from '@/src/components/tasks/try-again';
import { ReviewBox } from './review-box';
import { TaskSuggestions } from './task-suggestions';
import type { TaskPageState } from './use-task-page';

/** Below what was said: what the owner can do next, and the field to write in. */
export function TaskFoot({
  page,
  hasStopped,
}: {
  page: TaskPageState;
  /** Its owner stopped a step: the plan goes on from the head of the page. */
  hasStopped: boolean;
}) {
  // `task` is null until it has been read, so the parts below either test it first or pass on a
  // missing value. The composer needs just the task's id and is there from the start, with a draft
  // key of its own per task.
  const { projectId, taskId, task, folder, runOn, teammates, composer, talk, waiting, questions, plan } =
    page;
  return (
    <div className="mx-auto flex w-full max-w-[52rem] shrink-0 flex-col gap-2 px-6 pb-4">
      <Review page={page} />
      <TryAgain
        conversationId={task?.conversationId ?? null}
        messages={talk.messages}
        runOn={runOn}
        // Half a plan says nothing about the last request: what was asked since may have its answer.
        isBrokenOff={task?.work.brokenOff && task.subtasks.length === 0}
        running={talk.running}
        begin={talk.begin}
      />
      {talk.missed ? <ErrorNote reason={talk.missed.reason} onRetry={talk.missed.retry} /> : null}
      {task && waiting.length === 0 && !isUnfoughtProblem(task) ? (
        // What lies further right fades out: the row scrolls.
        <div
          onWheel={scrollSideways}
          className="-m-1 overflow-x-auto p-1 [mask-image:linear-gradient(to_left,transparent,black_2rem)] [scrollbar-width:none] [&>div]:w-max [&>div]:flex-nowrap [&>div]:pr-8 [&_button]:shrink-0"
        >
          <TaskSuggestions {...task} running={talk.running} onPick={(text) => composer.current?.fill(text)} />
        </div>
      ) : null}
      <TaskComposer
        ref={composer}
        draft={`task:${taskId}`}
        projectId={projectId}
        teammates={teammates}
        runOn={runOn}
        folder={folder}
        artifacts={talk.artifacts}
        placeholder="Write to your team. Type @ to mention a teammate, a file or an app."
        onRunOnChange={runOn.setControl}
        runOnNote={runOn.note}
        running={talk.running}
        onStop={talk.stop}
        ready={talk.loaded}
        onSend={talk.send}
        question={questions.question}
        controls={<AutonomyPicker value={plan.autonomy} onChange={plan.setAutonomy} />}
        notices={<Notices page={page} hasStopped={hasStopped} />}
      />
    </div>
  );
}

function Review({ page }: { page: TaskPageState }) {
  const { projectId, task, composer, thread, talk, say, progress, plan, panel } = page;
  // Finished work alone isn't enough: while something is still live the box stays away, so nobody
  // accepts a task that is being worked on.
  if (!task || !progress.finished || progress.live) return null;
  return (
    <ReviewBox
      projectId={projectId}
      task={task}
      steps={talk.steps}
      onOpenApp={(appId) => panel.openTab(`target:app:${appId}`)}
      onChanged={talk.refresh}
      onReopened={plan.dispatch.startReady}
      onPost={async (text, starts) => {
        // `ReviewBox` waits for this, so its buttons stay disabled until the message is through. A
        // request that needs the manager is sent with autonomy `auto`, and its failure passes on
        // to the box. A plain post handles its own failure, because by then the work has gone back
        // and its steps have been told to start; the words are kept for the composer instead.
        if (starts) await say(text, { autonomy: 'auto' });
        else await talk.post(text).catch(keepUnsent(composer, text));
        // What they wrote stands there, and what comes of it follows.
        thread.current?.scrollToBottom();
      }}
    />
  );
}

/**
 * Gathers what stands at the message field, from open questions down to messages still waiting.
 * Nothing is kept here: each notice shows or hides by the page state of this render.
 */
function Notices({ page, hasStopped }: { page: TaskPageState; hasStopped: boolean }) {
  const { task, composer, talk, waiting, progress, questions, plan } = page;
  const { dispatch, workspaces } = plan;
  // While the manager is at it, there may be more to start in a moment.
  const pending = (hasStopped || progress.filing) && dispatch.retrying === 0 ? 0 : dispatch.pending;
  // Of other people's computers only the plan tells.
  const isElsewhere = progress.work.workers.some(({ here }) => !here);
  // `pending` has to come after the spread of `dispatch`, or the raw count would win. With 3 steps
  // pending while the manager is filing, the notice gets 0; if one of them is being retried, it
  // gets 3 again. A stopped step holds the count back in the same way.
  return (
    <>
      <NeedsYou
        questions={questions.open}
        byEnter={questions.question !== undefined}
        onOpen={questions.show}
      />
      {task && isParked(task) ? (
        <ParkedPlan filing={progress.filing} onApprove={() => plan.decide('approved')} />
      ) : null}
      <ContinueWork
        {...dispatch}
        pending={pending}
        onContinue={dispatch.continueNow}
        onRestart={plan.restart}
      />
      {workspaces.preparing ? <Spinner label={workspaces.preparing} className="px-2 py-1 text-xs" /> : null}
      {workspaces.error ? <ErrorNote reason={workspaces.error} onRetry={workspaces.retry} /> : null}
      <AtWorkElsewhere how={talk.elsewhere ?? (isElsewhere ? 'working' : null)} steps={talk.steps} />
      <WaitingMessages messages={waiting} onTakeBack={(written) => composer.current?.insert(written)} />
    </>
  );
}
