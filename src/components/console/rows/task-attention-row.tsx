'use client';

import { ArrowRight, CircleAlert, ClipboardCheck, PackageCheck } from 'lucide-react';
import { useId, useState } from 'react';
import { toast } from 'sonner';
import type { AttentionItem } from '@/common/daemon/console';
import { attentionWords } from '@/common/tasks/attention-words.pure';
import { track } from '@/src/analytics/analytics';
import { Button, ErrorNote } from '@/src/components/kit';
import { useSharedTaskDetail } from '@/src/components/tasks/task-detail-store';
import { type PlanDecision, usePlanDecision } from '@/src/components/tasks/use-plan-decision';
import { useTaskActions } from '@/src/components/tasks/use-task-actions';
import { ROW_BUTTON, RowFrame, type Variant } from './marks';
import { PlanStepLine } from './step-lines';

/**
 * The row takes its entry apart without a fallback, so a new kind of attention item needs an icon
 * and a tone here before it can be drawn.
 */
const KIND = {
  task_approval: { icon: ClipboardCheck, tone: 'text-warning' },
  task_failure: { icon: CircleAlert, tone: 'text-danger' },
  task_review: { icon: PackageCheck, tone: 'text-success' },
};

/** A task that can't go on, or can't be closed, without the owner. A plan is read and decided on right here. */
export function TaskAttentionRow({
  item,
  projectId,
  onChanged,
  routing = false,
  onOpen,
  surface = 'in-app',
  variant = 'notch',
}: {
  item: AttentionItem;
  projectId: string;
  /** The caller reads the project again. */
  onChanged: () => void;
  /** The way to the task is being made. */
  routing?: boolean;
  onOpen: () => void;
  /** Where the row is shown; only analytics reads it. */
  surface?: string;
  variant?: Variant;
}) {
  // Several rows can be on screen at once, and each needs its own id for aria-controls to point at
  // its own plan.
  const planId = useId();
  // Plan is mounted only while this is true, so its hook doesn't run for a row that stays closed.
  // The box around it stays in the page, hidden, so that aria-controls has an element to point at.
  const [showsPlan, setShowsPlan] = useState(false);
  // While deciding isn't null, both answers are disabled, so a second one can't be sent from this
  // row. Only Approve shows a spinner, because it compares deciding with its own answer.
  const { deciding, error, decide } = usePlanDecision(projectId, onOpen);
  const { moveTask } = useTaskActions();
  const { taskId, kind, canApprove, dismissible } = item;
  const { icon: Icon, tone } = KIND[kind];
  const { action } = attentionWords(item);
  // A total of zero or none gives null instead of "0/0 steps", and the filter below drops it.
  const steps = item.subtaskTotal ? `${item.subtaskDone}/${item.subtaskTotal} steps` : null;
  // With the key 'A-1', 2 of 5 steps and three targets x, y and z, this reads "A-1 · 2/5 steps · x
  // · y".
  const facts = [item.key, steps, ...item.targets.slice(0, 2)].filter(Boolean).join(' · ');

  const answer = async (decision: PlanDecision) => {
    // Only a decision that went through is counted in analytics.
    if (await decide(taskId, decision)) track('attention_answered', { surface, kind, decision });
    // This runs after a decision that didn't go through as well, so the row is brought in line
    // with the project as it now stands.
    onChanged();
  };
  // Dismissing archives the task itself; it doesn't just hide the row.
  const dismiss = async () => {
    const reply = await moveTask(taskId, 'archived');
    // A failed move is told in a toast, as the error line in the row belongs to the plan decision.
    // The project is read again in both cases.
    if (!reply.ok) toast.error(reply.error.message);
    onChanged();
  };

  // With canApprove, Approve is the main button and the way to the task steps back to a ghost
  // button with an arrow. Without it, that button gets the outline and is the main thing to press,
  // next to Dismiss if the item allows it.
  return (
    <RowFrame variant={variant} icon={<Icon aria-hidden="true" className={`size-4.5 ${tone}`} />}>
      <button type="button" onClick={onOpen} className={ROW_BUTTON}>
        <span className="block truncate font-medium">{item.title}</span>
        <span className="line-clamp-2 text-muted-foreground text-xs">{item.message}</span>
        {facts ? <span className="block truncate text-faint text-xs">{facts}</span> : null}
      </button>
      <div className="mt-2 flex gap-1.5">
        {canApprove ? (
          <>
            <Button
              size="xs"
              disabled={deciding !== null}
              onClick={() => answer('approved')}
              loading={deciding === 'approved'}
            >
              Approve
            </Button>
            <Button
              size="xs"
              variant="outline"
              aria-expanded={showsPlan}
              aria-controls={planId}
              onClick={() => setShowsPlan(!showsPlan)}
            >
              {showsPlan ? 'Hide the plan' : 'Show the plan'}
            </Button>
          </>
        ) : null}
        <Button size="xs" variant={canApprove ? 'ghost' : 'outline'} onClick={onOpen} loading={routing}>
          {action}
          {canApprove ? <ArrowRight /> : null}
        </Button>
        {canApprove ? (
          <Button size="xs" variant="ghost" disabled={deciding !== null} onClick={() => answer('declined')}>
            Not now
          </Button>
        ) : null}
        {dismissible ? (
          <Button size="xs" variant="ghost" onClick={dismiss}>
            Dismiss
          </Button>
        ) : null}
      </div>
      {error ? <ErrorNote compact reason={error} className="mt-1.5" /> : null}
      <div id={planId} hidden={!showsPlan} className="mt-2">
        {showsPlan ? <Plan taskId={taskId} variant={variant} /> : null}
      </div>
    </RowFrame>
  );
}

function Plan({ taskId, variant }: { taskId: string; variant: Variant }) {
  const { data, error, reload } = useSharedTaskDetail(taskId);
  // Data comes first, so a plan already read stays visible when a later read fails. Without data,
  // an error offers a retry, and anything else counts as loading.
  if (!data) {
    return error ? (
      <ErrorNote reason="Couldn’t load the plan." onRetry={reload} />
    ) : (
      <p className="text-muted-foreground text-xs">Loading the plan…</p>
    );
  }
  return (
    <ol className="space-y-1.5">
      {data.subtasks.map((step, index) => (
        <PlanStepLine key={step.id} step={step} index={index} variant={variant} />
      ))}
    </ol>
  );
}
