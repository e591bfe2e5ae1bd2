/*
 * Turns where a task stands into what its owner sees: questions to put to the agent, and a line of
 * status with at most one button. The questions depend on the raw status, the approval and whether
 * something runs, while the status line takes a presentation that was worked out beforehand and
 * only picks icon, counts and layout for it. Both are stateless and hand a click back to the
 * caller, as the text of a question or the kind of an action.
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
import { Button, cn } from '@/src/components/kit';
import type { TaskPresentation, TaskState } from '@/src/components/tasks/task-presentation.pure';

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
  subtaskCount: number;
  running: boolean;
}

/** What an owner is likely to ask at this point. */
export function suggestionsFor({ status, approvalState, subtaskCount, running }: SuggestionInput): string[] {
  // The order decides: a run silences every question, and an awaited approval outranks the status.
  // A task with status `ready` that still awaits approval with 3 subtasks gets the `plan`
  // questions, not the `ready` ones.
  if (running) return [];
  if (approvalState === 'awaiting') return subtaskCount > 0 ? QUESTIONS.plan : QUESTIONS.unplanned;
  if (status === 'ready') return QUESTIONS.ready;
  // Any other status, null and undefined included, gets an empty list, for which `TaskSuggestions`
  // renders nothing.
  return status === 'working' || status === 'checking' ? QUESTIONS.working : [];
}

/** Fills the composer; sending stays with the person. */
export function TaskSuggestions({ onPick, ...input }: SuggestionInput & { onPick: (text: string) => void }) {
  const suggestions = suggestionsFor(input);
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
 * Keyed by `TaskState`, so a state added to that type doesn't compile until it has an icon here.
 * The tone may carry motion as well as colour, as the spinner's does.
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
}: {
  presentation: TaskPresentation;
  onAction?: (kind: string) => void;
  /** One button in place of the strip. */
  compact?: boolean;
}) {
  const { state, statusText, completedSteps, totalSteps, verification, primaryAction } = presentation;
  const [Icon, tone] = STATES[state];
  const icon = <Icon aria-hidden="true" className={cn('size-4 shrink-0', tone)} />;
  // Stays undefined unless there is both an action and someone to handle it. The compact button is
  // then disabled but still shows the status; the strip leaves its button out.
  const act = primaryAction && onAction && (() => onAction(primaryAction.kind));
  if (compact) {
    return (
      <Button variant="ghost" size="sm" disabled={!act} title={primaryAction?.label} onClick={act}>
        {icon}
        {statusText}
      </Button>
    );
  }
  // A total of 0 yields `false`, which the filter drops, so “0/0 steps” never shows. With 2 of 5
  // steps done and 3 of 4 checks passed, the strip reads “2/5 steps · 3/4 checks passed”.
  const counts = [
    totalSteps > 0 && `${completedSteps}/${totalSteps} steps`,
    verification && verification.total > 0 && `${verification.passed}/${verification.total} checks passed`,
  ].filter(Boolean);
  return (
    <div
      role="status"
      className="flex min-h-10 items-center gap-2.5 rounded-lg border bg-surface px-3 py-1.5"
    >
      {icon}
      <span className="min-w-0 truncate font-medium">{statusText}</span>
      {counts.length > 0 ? (
        <span className="shrink-0 text-faint text-xs tabular-nums">{counts.join(' · ')}</span>
      ) : null}
      {act ? (
        <Button variant="outline" size="xs" className="ml-auto" onClick={act}>
          {primaryAction.label}
        </Button>
      ) : null}
    </div>
  );
}
