/*
 * Renders two pieces of a task's page: a row of suggested questions, and a one-line account of
 * where the task stands. The questions are picked from fixed lists by whether an agent is running,
 * whether a plan is undecided and what the status is. A click hands the text to the caller and
 * sends nothing. The account gets a finished presentation and adds only an icon, counts and at
 * most one action. Neither piece keeps state, so what they show follows from their props alone.
 */
import {
  Check,
  CircleAlert,
  CircleCheck,
  CirclePause,
  Clock,
  LoaderCircle,
  type LucideIcon,
  ScanEye,
} from 'lucide-react';
import { isUndecided } from '@/common/tasks/task-vocabulary.pure';
import { Button, cn } from '@/src/components/kit';
import type { TaskPresentation, TaskState } from '@/src/components/tasks/task-presentation.pure';

/**
 * Each text is both the label and exactly what `onPick` receives. It also serves as the React key,
 * so no text may occur twice within one list.
 */
const QUESTIONS = {
  plan: [
    'Can you do a smaller version first?',
    'Why is this the right order?',
    'What could go wrong here?',
    'How long will this take?',
  ],
  unplanned: ['What do you need to know before you can plan this?', 'Is this task too big?'],
  ready: ['What exactly changed?', 'Show me what you checked', 'Something looks wrong'],
  working: ['Where are you up to?', 'Skip the rest and hand over what works'],
};

export interface SuggestionInput {
  status?: string | null;
  approvalState?: string | null;
  subtaskTotal: number;
  running: boolean;
}

/** What an owner is likely to ask at this point. */
function suggestionsFor({ running, ...task }: SuggestionInput): string[] {
  // `running` was split off in the signature, so `task` holds the rest and can go to `isUndecided`
  // whole.
  const { status, subtaskTotal } = task;
  if (running) return [];
  // This comes before the status checks, so an undecided task gets plan questions whatever its
  // status. With 3 subtasks it gets the `plan` list, with 0 the `unplanned` one, as there are no
  // steps to ask about yet.
  if (isUndecided(task)) return subtaskTotal > 0 ? QUESTIONS.plan : QUESTIONS.unplanned;
  if (status === 'ready') return QUESTIONS.ready;
  return status === 'working' || status === 'checking' ? QUESTIONS.working : [];
}

/** Fills the composer; sending stays with the person. */
export function TaskSuggestions({ onPick, ...input }: SuggestionInput & { onPick: (text: string) => void }) {
  const suggestions = suggestionsFor(input);
  // Returning null keeps an empty flex row from taking up space in the parent's layout.
  if (suggestions.length === 0) return null;
  return (
    <div className="flex flex-wrap gap-1.5">
      {suggestions.map((text) => (
        <button
          key={text}
          type="button"
          onClick={() => onPick(text)}
          className="bm-focus h-7 rounded-full border bg-surface px-3 text-muted-foreground hover:border-input hover:text-foreground"
        >
          {text}
        </button>
      ))}
    </div>
  );
}

/**
 * The `Record` type makes the compiler demand an entry for each `TaskState`. The tone goes on the
 * icon alone, which is why `animate-spin` can stand in it without turning the text.
 */
const STATES: Record<TaskState, [icon: LucideIcon, tone: string]> = {
  needs_attention: [CircleAlert, 'text-warning'],
  running: [LoaderCircle, 'animate-spin text-link'],
  verifying: [ScanEye, 'text-link'],
  ready_to_review: [CircleCheck, 'text-success'],
  completed: [Check, 'text-success'],
  stopped: [CirclePause, 'text-warning'],
  queued: [Clock, 'text-faint'],
};

/** Where a task stands, with the one thing to do about it. */
export function TaskOutcomeSummary({
  presentation,
  onAction,
  compact = false,
  className,
}: {
  presentation: TaskPresentation;
  onAction?: (kind: string) => void;
  /** All of it as one button. */
  compact?: boolean;
  className?: string;
}) {
  const { state, statusText, completedSteps, totalSteps, verification, primaryAction } = presentation;
  const [Icon, tone] = STATES[state];
  // Falsy unless there is both an action and a handler, so the markup below has one value to test
  // before it draws a button.
  const act = primaryAction && onAction && (() => onAction(primaryAction.kind));
  // A part with a total of 0 becomes false and is filtered out, so "0/0 steps" never shows. With 2
  // of 5 steps and 3 of 4 checks the line reads "2/5 steps · 3/4 checks passed".
  const counts = [
    totalSteps > 0 && `${completedSteps}/${totalSteps} steps`,
    verification && verification.total > 0 && `${verification.passed}/${verification.total} checks passed`,
  ].filter(Boolean);
  // Built once because it lands in one of two places: inside the button when compact with an
  // action, otherwise bare with the button after it.
  const summary = (
    <>
      <Icon aria-hidden="true" className={cn('size-3.5 shrink-0', tone)} />
      {/* Counts that don't fit wrap out of sight. */}
      <span className="flex h-5 min-w-0 flex-wrap gap-x-1.5 overflow-hidden leading-5">
        <span title={statusText} className="max-w-full truncate text-foreground">
          {statusText}
        </span>
        {counts.length > 0 ? <span className="text-faint tabular-nums">{counts.join(' · ')}</span> : null}
      </span>
    </>
  );
  return (
    <div role="status" className={cn('flex min-w-0 items-center gap-1.5 text-xs', className)}>
      {compact && act ? (
        <Button
          variant="ghost"
          size="xs"
          onClick={act}
          className="min-w-0 shrink gap-1.5 font-normal @max-[43rem]:-ml-2"
        >
          {summary}
          <span className="shrink-0 font-medium text-link">{primaryAction.label}</span>
        </Button>
      ) : (
        summary
      )}
      {act && !compact ? (
        <Button variant="outline" size="xs" className="ml-1.5" onClick={act}>
          {primaryAction.label}
        </Button>
      ) : null}
    </div>
  );
}
