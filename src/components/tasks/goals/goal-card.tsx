'use client';

import { ArrowRight, Check } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import type { ConversationArtifact } from '@/common/records/conversation';
import type { Goal, GoalCriterion } from '@/common/records/goal';
import { roleLabel } from '@/common/tasks/roles.pure';
import { isFinished } from '@/common/tasks/task-status.pure';
import { taskStatusWord } from '@/common/tasks/task-vocabulary.pure';
import { timeAgo } from '@/common/text/relative-time.pure';
import { ArtifactDialog } from '@/src/components/files/artifact-dialog';
import type { ArtifactOpeners } from '@/src/components/files/artifact-open';
import { ArtifactActions } from '@/src/components/files/artifact-open-dialog';
import { type Deliverable, toDeliverable } from '@/src/components/files/deliverables.pure';
import { LocalThumbnail } from '@/src/components/files/local-thumbnail';
import { deliverableIcon } from '@/src/components/files/subtask-artifacts';
import { openingOf } from '@/src/components/files/use-artifact-choice';
import { Button, cn, FoldMark, StatusDot } from '@/src/components/kit';
import {
  checkSentence,
  type GoalTask,
  goalNudge,
  goalSentence,
  isUnderWay,
  joinEvidence,
  type PartState,
  type PartWithEvidence,
  partToOpen,
  phaseJustFinished,
} from './goal-sentences.pure';
import { type DeliveredEvidence, useGoalEvidence } from './use-goal-evidence';

interface PartProps extends ArtifactOpeners {
  cwd?: string | null;
  /**
   * Without it the task lines are still listed, but disabled.
   */
  onOpenTask?: (taskId: string) => void;
}

interface GoalCardProps extends PartProps {
  projectId: string;
  goal: Goal;
  /** Puts the team on a part. Missing while it has other things to do. */
  onStartPart?: (name: string) => unknown;
}

/** A goal with its parts: what done means, the work for it, and what the owner got. */
export function GoalCard({ projectId, goal, onStartPart, ...handlers }: GoalCardProps) {
  // Besides the goal's own parts this can hold extra ones, for work filed under a name the goal
  // doesn't have. They come last and are drawn like the others.
  const parts = joinEvidence(goal, useGoalEvidence(projectId, goal));
  const checked = checkSentence(goal);
  // Nothing chosen yet: the part that needs a look is open. Closed by hand, none is.
  const [chosen, setChosen] = useState<string | null>();
  // `undefined` means untouched, `null` closed by hand. Until the first click the open part is
  // worked out anew on each render, so it can move along with the work; after that only clicks
  // change it. With every part done and no criterion failed, `partToOpen` finds nothing and all
  // stay closed.
  const open = chosen === undefined ? partToOpen(parts) : chosen;
  return (
    <section aria-label={goal.title} className="rounded-lg border bg-surface">
      <header className="px-4 pt-3.5 pb-3">
        <h3 className="font-semibold text-base">{goal.title}</h3>
        <p className="text-muted-foreground">{goalSentence(goal)}</p>
        {checked ? <p className="text-muted-foreground">{checked}</p> : null}
        {goal.outcome ? (
          <p className="mt-2">
            <span className="text-faint">Done{'\u00a0'}when</span> {goal.outcome}
          </p>
        ) : null}
        {onStartPart ? <WhatNext goal={goal} onStartPart={onStartPart} /> : null}
      </header>
      {parts.map((part) => (
        <Part
          key={part.name}
          part={part}
          open={open === part.name}
          onToggle={() => setChosen(open === part.name ? null : part.name)}
          {...handlers}
        />
      ))}
    </section>
  );
}

/** What the owner could do next, right after the news that a part is finished. */
function WhatNext({ goal, onStartPart }: Required<Pick<GoalCardProps, 'goal' | 'onStartPart'>>) {
  // Starts out as the goal of the first render, so a part that was already finished by then is
  // never announced as news.
  const [before, setBefore] = useState(goal);
  const [finished, setFinished] = useState<string | null>(null);
  // State is set while rendering, which React allows for the component's own state as long as a
  // condition ends it: `setBefore` makes the two equal on the next pass. Without it this would
  // render forever. The comparison is by identity, so a new object with the same content also
  // comes through here, harmlessly.
  if (before !== goal) {
    setBefore(goal);
    // An update in which nothing was finished keeps the earlier name, so the news outlasts later
    // refreshes until another part is finished.
    setFinished(phaseJustFinished(before, goal)?.name ?? finished);
  }
  // `null` when the goal is closed, has no parts, or has one that is being worked on; then the
  // news about a finished part is held back too.
  const nudge = goalNudge(goal);
  // Work that is filed for a part waits in its list, mostly for an approval. Started once more, it is planned twice.
  const isPlanned =
    nudge?.kind === 'start' &&
    goal.progress?.some(({ name, total, done }) => name === nudge.phase && done < total);
  // With 1 of 3 tasks done in the next part nothing is shown. With 0 of 0 the start button
  // appears, since there is no filed work that could be planned twice.
  if (!nudge || isPlanned) return null;
  return (
    <p role="status" className="mt-2 flex flex-wrap items-center gap-x-2 gap-y-1 text-muted-foreground">
      <span>
        {finished ? `${finished} is finished. ` : ''}
        {nudge.text}
      </span>
      {nudge.kind === 'start' ? (
        <Button size="xs" variant="outline" onClick={() => void onStartPart(nudge.phase)}>
          Start
        </Button>
      ) : null}
    </p>
  );
}

function Part({
  part,
  open,
  onToggle,
  ...handlers
}: PartProps & { part: PartWithEvidence<DeliveredEvidence>; open: boolean; onToggle: () => void }) {
  // `total` comes with the part, `evidence` is `null` when none was found for it. A part with
  // `total` 3 and no evidence therefore leaves out the work section, and only a `total` of 0 lets
  // it say that no work was created.
  const { name, state, total, done, criteria, evidence } = part;
  return (
    <div className="border-t">
      <button
        type="button"
        aria-expanded={open}
        onClick={onToggle}
        className="bm-focus flex w-full items-center gap-2.5 px-4 py-2.5 text-left hover:bg-accent"
      >
        <StateDot state={state} />
        <span className="min-w-0 flex-1 truncate font-medium">{name}</span>
        {total > 0 ? (
          <span className="text-faint text-xs tabular-nums">
            {done} of {total}
          </span>
        ) : null}
        <FoldMark open={open} className="size-3.5 text-faint" />
      </button>
      {open ? (
        <div className="space-y-4 px-4 pt-1 pb-4 pl-10.5">
          {criteria?.length ? (
            <Section title={state === 'waiting' && total === 0 ? 'What done will mean' : 'What done means'}>
              <ul className="space-y-1.5">
                {criteria.map((criterion) => (
                  <Criterion key={criterion.id} criterion={criterion} />
                ))}
              </ul>
            </Section>
          ) : null}
          {evidence?.tasks.length ? (
            <Section title="The work">
              {evidence.tasks.map((task) => (
                <TaskLine
                  key={task.id}
                  task={task}
                  onOpen={handlers.onOpenTask && (() => handlers.onOpenTask?.(task.id))}
                />
              ))}
            </Section>
          ) : total === 0 ? (
            <Section title="The work">
              <p className="text-muted-foreground">No work created yet.</p>
            </Section>
          ) : null}
          {evidence?.artifacts.length ? (
            <Section title="What you got">
              {evidence.artifacts.map((artifact) => (
                <DeliverableRow key={artifact.id} artifact={artifact} {...handlers} />
              ))}
            </Section>
          ) : null}
        </div>
      ) : null}
    </div>
  );
}

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h4 className="mb-1 font-medium text-faint text-xs">{title}</h4>
    {children}
  </section>
);

/**
 * A filled circle with a tick stands for done; the other two states share one ring and differ by
 * border colour and label.
 */
function StateDot({ state }: { state: PartState }) {
  if (state === 'done') {
    return (
      <span className="grid size-4 shrink-0 place-items-center rounded-full bg-(--bm-success-dot) text-white">
        <Check role="img" aria-label="Done" className="size-2.5" strokeWidth={3.5} />
      </span>
    );
  }
  return (
    <span
      role="img"
      aria-label={state === 'working' ? 'Under way' : 'Waiting'}
      className={cn(
        'size-4 shrink-0 rounded-full border-2',
        state === 'working' ? 'border-primary' : 'border-input',
      )}
    />
  );
}

/**
 * The keys are the words that `true` and `false` become inside a template string, which is how
 * `Criterion` looks them up.
 */
const MARK = {
  true: { mark: '✓', label: 'Met', tone: 'text-success' },
  false: { mark: '✕', label: 'Not met', tone: 'text-warning' },
};

function Criterion({ criterion: { text, met, note, checkedAt } }: { criterion: GoalCriterion }) {
  // Only a real boolean gets a mark. `null` and `undefined` both mean not checked and lead to the
  // empty box.
  const known = typeof met === 'boolean' ? MARK[`${met}`] : null;
  const checked = checkedAt ? `checked ${timeAgo(checkedAt)}` : null;
  // Empty pieces drop out before joining, so a blank note leaves no stray dot. If nothing remains,
  // a criterion with a verdict has no second line, while one without says that nobody has checked
  // it.
  const said = [note?.trim(), checked].filter(Boolean).join(' · ');
  return (
    <li className="flex gap-2">
      {known ? (
        <span
          role="img"
          aria-label={known.label}
          className={cn('w-4 shrink-0 text-center font-semibold', known.tone)}
        >
          {known.mark}
        </span>
      ) : (
        <span
          role="img"
          aria-label="Not checked"
          className="mx-px mt-0.5 size-3.5 shrink-0 rounded-[4px] border border-input"
        />
      )}
      <span className="min-w-0">
        <span className="block">{text}</span>
        {said || !known ? (
          <span className="block text-faint text-xs">{said || 'Nobody has checked this yet'}</span>
        ) : null}
      </span>
    </li>
  );
}

function TaskLine({ task, onOpen }: { task: GoalTask; onOpen?: () => void }) {
  // Finished is asked first. A task whose status is 'working' but which `isUnderWay` rejects,
  // because it was left alone, gets the idle dot.
  const status = isFinished(task.status) ? 'success' : isUnderWay(task) ? 'working' : 'idle';
  // A task without a role shows its status word alone, with no separator.
  const who = [task.role && roleLabel(task.role), taskStatusWord(task)].filter(Boolean).join(' · ');
  return (
    <button
      type="button"
      disabled={!onOpen}
      onClick={onOpen}
      className="-mx-1.5 bm-focus flex w-[calc(100%+0.75rem)] items-baseline gap-2.5 rounded-md px-1.5 py-1 text-left enabled:hover:bg-accent"
    >
      <StatusDot status={status} size={7} className="-translate-y-px" />
      <span className="min-w-0">
        <span className="block truncate">{task.title}</span>
        <span className="block text-faint text-xs">{who}</span>
      </span>
    </button>
  );
}

/** Something the owner got; a picture shows itself. */
function DeliverableRow({ artifact, cwd, ...openers }: PartProps & { artifact: ConversationArtifact }) {
  // Set when the thumbnail reports that its picture is unavailable. The whole row then goes away,
  // title and actions included, and stays away while it is mounted.
  const [missing, setMissing] = useState(false);
  // Holds the card that the opener hands to `onDialog`; `null` keeps the dialog at the end of the
  // row without content.
  const [shown, setShown] = useState<Deliverable | null>(null);
  // Shared by the thumbnail and `ArtifactActions`, so a click on the picture opens what the
  // actions control.
  const [open, setOpen] = useState(false);
  const card = toDeliverable(artifact);
  // Taken out as constants, here and below, because TypeScript forgets a check on a property
  // inside a callback; the click handler needs both to be known as present.
  const { documentId } = card;
  const { onOpenEntity } = openers;
  // Holds the path itself, not a yes or no. An image that isn't local or has no `href` falls back
  // to the icon.
  const picture = card.kind === 'image' && card.local && card.href;
  // Must stay below the `useState` calls, as hooks have to run in the same order on every render.
  if (missing) return null;
  return (
    <div className="flex items-center gap-2.5 py-1">
      {picture ? (
        <LocalThumbnail
          path={picture}
          alt={card.title}
          className="size-10"
          onOpen={() => setOpen(true)}
          onUnavailable={() => setMissing(true)}
        />
      ) : (
        deliverableIcon(card)
      )}
      <span className="min-w-0 flex-1 truncate" title={card.note ?? card.title}>
        {card.title}
      </span>
      {card.chips.map((chip) => (
        <span key={chip} className="shrink-0 text-faint text-xs">
          {chip}
        </span>
      ))}
      {documentId && onOpenEntity ? (
        <Button
          variant="ghost"
          size="xs"
          aria-label={`Open ${card.title}`}
          onClick={() => onOpenEntity('docs', documentId)}
        >
          Open
          <ArrowRight aria-hidden="true" />
        </Button>
      ) : null}
      {card.href ? (
        <ArtifactActions
          open={open}
          onOpenChange={setOpen}
          {...openingOf(artifact, { ...openers, cwd, onDialog: setShown })}
        />
      ) : null}
      <ArtifactDialog card={shown} cwd={cwd} onClose={() => setShown(null)} />
    </div>
  );
}
