'use client';

import { Check, Undo2 } from 'lucide-react';
import { toast } from 'sonner';
import type { ConversationStep } from '@/common/records/conversation';
import type { TaskDetail } from '@/common/records/project-task';
import { plural } from '@/common/text/title-case.pure';
import { useEntered } from '@/src/components/common/use-entered';
import { Button, ErrorNote, Form, Textarea, useTry } from '@/src/components/kit';
import { speak } from '@/src/components/kit/speak';
import {
  changeRequestMessage,
  evidenceSummary,
  readEvidence,
} from '@/src/components/tasks/delivery-evidence.pure';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { useCheckSteps } from '@/src/components/tasks/use-task-records';
import { SeeItActions } from './see-it-actions';

/** What the owner is told once work went back: how many steps are done again. */
const sentBackText = (count: number) =>
  count > 0
    ? `Sent back — ${plural(count, 'step')} will be done again.`
    : 'Sent back. The team will work out which steps to redo.';

/** Finished work waits for the owner: they take it, or say what is to change. */
export function ReviewBox({
  projectId,
  task,
  steps,
  onOpenApp,
  onPost,
  onReopened,
  onChanged,
}: {
  projectId: string;
  task: TaskDetail;
  steps: readonly ConversationStep[];
  /** Shows an app beside the conversation. */
  onOpenApp: (appId: string) => void;
  /** Writes into the task's conversation; `starts`: the manager has to act on it. */
  onPost: (text: string, starts: boolean) => unknown;
  /** Has the steps begin that are done again. */
  onReopened: () => unknown;
  onChanged: () => void;
}) {
  const { moveTask, sendBack } = useTaskActions();
  // The checks are picked from the conversation's steps and feed the evidence below, so the line
  // beside “Ready for you.” follows the steps handed in.
  const { checks } = useCheckSteps(task.conversationId, steps);
  // Null means the form is closed and an empty string means it is open with nothing written, so
  // the two must not be merged. The key carries the task's id, which keeps what was typed for one
  // task apart from another's.
  const [text, setText] = useEntered<string | null>(`review ${task.id}`, null);
  const evidence = readEvidence({ steps: checks, subtasks: task.subtasks, artifacts: [] });

  // Both buttons run through this one wrapper, so a single busy flag disables them together. An
  // action answers null when it worked or a sentence when it was refused, and that sentence ends
  // up in the error note. The parent hears of a change after a refusal too, but not if the action
  // throws.
  const [busy, act, error] = useTry(task.title, async (action: () => Promise<string | null>) => {
    const failure = await action();
    onChanged();
    return failure;
  });
  const accept = () =>
    act(async () => {
      const reply = await moveTask(task.id, 'accepted');
      if (!reply.ok) return reply.error.message;
      speak(`“${task.title}” is accepted.`);
      return null;
    });
  // The order matters: the task goes back first, and a refusal returns early with the text still
  // in the form. After that the form closes, reopened steps are started and the conversation gets
  // its message.
  const requestChanges = () =>
    act(async () => {
      const message = changeRequestMessage(text ?? '', evidence);
      const reply = await sendBack(task.id, message);
      // The wish stays in its box until the team has it.
      if (!reply.ok) return reply.error.message;
      // The reply's data may be missing or carry no list, and both count as zero. With two
      // reopened steps the count is 2: they are started and the owner's trimmed words are posted
      // with `starts` false. With none, the full message including the evidence is posted with
      // `starts` true, so the manager picks the steps.
      const { reopened } = (reply.data ?? {}) as { reopened?: unknown[] };
      const count = reopened?.length ?? 0;
      toast.success(sentBackText(count));
      // This closes the form, yet `text` still holds the value of this render, so the post further
      // down sends what was written.
      setText(null);
      if (count > 0) void onReopened();
      // The team has the details with its steps; a manager who still has to choose them gets them here.
      await onPost(count === 0 ? message : (text ?? '').trim(), count === 0);
      return null;
    });

  return (
    <section
      aria-label="Review the work"
      className="space-y-2 rounded-lg border bg-surface px-3 py-2.5 shadow-sm"
    >
      <div className="flex flex-wrap items-center gap-2">
        <p className="min-w-0 flex-1 basis-56">
          <span className="font-medium">Ready for you.</span>{' '}
          <span className="text-muted-foreground">{evidenceSummary(evidence)}</span>
        </p>
        <div className="ml-auto flex gap-2">
          <Button size="sm" variant="ghost" disabled={busy || text !== null} onClick={() => setText('')}>
            <Undo2 aria-hidden="true" />
            Ask for changes
          </Button>
          <Button size="sm" disabled={busy} onClick={accept}>
            <Check aria-hidden="true" />
            Accept
          </Button>
        </div>
      </div>
      <SeeItActions projectId={projectId} targets={task.targets} onOpenInApp={onOpenApp} />
      {text !== null ? (
        <Form className="space-y-2" onSubmit={requestChanges}>
          <Textarea
            autoFocus
            aria-label="What should change?"
            placeholder="What should change?"
            value={text}
            disabled={busy}
            onChange={({ target }) => setText(target.value)}
            onKeyDown={({ key }) => {
              // Escape closes the form while it holds nothing but blanks. Once something is
              // written, it takes Cancel to throw it away.
              if (key === 'Escape' && text.trim() === '') setText(null);
            }}
          />
          <div className="flex justify-end gap-2">
            <Button size="sm" variant="ghost" disabled={busy} onClick={() => setText(null)}>
              Cancel
            </Button>
            <Button size="sm" type="submit" disabled={busy || text.trim() === ''}>
              Send back
            </Button>
          </div>
        </Form>
      ) : null}
      {error ? <ErrorNote reason={error} /> : null}
    </section>
  );
}
