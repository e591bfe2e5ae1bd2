'use client';

import {
  ChevronRight,
  CircleAlert,
  FilePen,
  ListTodo,
  type LucideIcon,
  Plug,
  Rocket,
  ShieldCheck,
  Wrench,
} from 'lucide-react';
import { memo, type ReactNode, useId, useMemo, useState } from 'react';
import type { ConversationStep } from '@/common/records/conversation';
import { useKeptState } from '@/src/components/common/kept-state';
import { MarkdownView } from '@/src/components/common/markdown-view';
import { ConnectionMark } from '@/src/components/connections/connection-mark';
import { connectionsOf } from '@/src/components/connections/step-connection.pure';
import { getFileIcon } from '@/src/components/files/file-icons';
import { cn } from '@/src/components/kit';
import { WORK_ICON } from './kind-meta';
import { soleFileNameOf } from './step-files.pure';
import { isAnsweredAsk, StepLine, type StepRowProps } from './step-row';
import {
  type GroupWords,
  groupKind,
  plainWording,
  redundantSoleGroup,
  segmentWorkLog,
  stepUnderWay,
  type Wording,
  type WorkLogEntry,
  type WorkNote,
  type WorkTone,
} from './work-log.pure';

type PassedOn = Omit<StepRowProps, 'step'>;

const NO_NOTES: readonly WorkNote[] = [];

/** How an answer came about: one line, and everything behind it for those who open it. */
export const TaskWorkLog = memo(function TaskWorkLog({
  steps: all,
  notes = NO_NOTES,
  running = false,
  label,
  wording = plainWording,
  ...passedOn
}: PassedOn & {
  steps: readonly ConversationStep[];
  notes?: readonly WorkNote[];
  /** Open while the work goes on, unless the reader decides otherwise. */
  running?: boolean;
  label?: string;
  wording?: Wording;
}) {
  const [chosen, setChosen] = useKeptState<boolean | null>(`log:${all[0]?.id ?? notes[0]?.id}`, null);
  const id = useId();
  const [wasRunning, setWasRunning] = useState(running);
  const [isMarked, setIsMarked] = useState(false);
  if (running !== wasRunning) {
    setWasRunning(running);
    // Where somebody has marked what they are about to copy, nothing folds away.
    setIsMarked(!running && isBesideMark(id));
  }
  const open = chosen ?? (running || isMarked);
  // While the work goes on, a line of its own says what is under way.
  const current = running ? stepUnderWay(all) : undefined;
  const steps = useMemo(() => (current ? all.filter((step) => step !== current) : all), [all, current]);
  const { label: summary, tone } = useMemo(() => wording(steps), [steps, wording]);
  const entries = useMemo(() => segmentWorkLog(steps, notes, wording), [steps, notes, wording]);
  // Brimlet adds up what changed after every answer. Where that is all there is, nothing was done for it.
  const idle = steps.every((step) => step.ref_type === 'change_summary' && step.status === 'completed');
  if (entries.length === 0 || (idle && notes.length === 0)) return null;

  const told = steps.length > 0 ? summary : 'How it got there';
  const heading = label ? `${label} · ${told.charAt(0).toLowerCase()}${told.slice(1)}` : told;
  const sole = redundantSoleGroup(entries, summary);
  return (
    // What is under way is told by the line below it.
    <section id={id} aria-live="off" className="mt-1.5 max-w-[40rem]">
      <Fold
        open={open}
        onToggle={() => setChosen(!open)}
        icon={tone && steps.length > 0 ? <ToneMark tone={tone} steps={steps} /> : undefined}
        steps={steps}
        {...passedOn}
      >
        {heading}
      </Fold>
      {open ? (
        <div className={cn('mt-0.5', sole && 'ml-[7px] border-l pl-3.5')}>
          {sole ? (
            <Steps steps={sole.steps} {...passedOn} />
          ) : (
            entries.map((entry) =>
              entry.kind === 'group' && entry.label === summary ? (
                <Steps key={entry.key} steps={entry.steps} {...passedOn} />
              ) : (
                <Entry key={entry.key} entry={entry} {...passedOn} />
              ),
            )
          )}
        </div>
      ) : null}
    </section>
  );
});

/** What was said on the way may only now come here from the answer above. */
function isBesideMark(id: string): boolean {
  const selection = getSelection();
  const row = document.getElementById(id)?.closest('article, section[aria-label]');
  return selection?.isCollapsed === false && !!row?.contains(selection.anchorNode);
}

function Entry({ entry, ...passedOn }: PassedOn & { entry: WorkLogEntry }) {
  if (entry.kind === 'step') return <StepLine step={entry.step} {...passedOn} />;
  if (entry.kind === 'group') {
    return <StepGroup label={entry.label} tone={entry.tone} steps={entry.steps} {...passedOn} />;
  }
  return (
    <div className="my-1.5 max-w-[68ch] text-muted-foreground">
      <MarkdownView compact isAssistantContent content={entry.note.text} />
    </div>
  );
}

/** Several steps in a row that need no look of their own. */
function StepGroup({
  label,
  tone,
  steps,
  ...passedOn
}: PassedOn & GroupWords & { steps: readonly ConversationStep[] }) {
  const [open, setOpen] = useKeptState(`group:${steps[0]?.id}`, false);
  const kind = groupKind(steps);
  const Icon = WORK_ICON[kind];
  const file = kind === 'read' || kind === 'write' ? soleFileNameOf(steps) : null;
  return (
    <div>
      <Fold
        open={open}
        onToggle={() => setOpen(!open)}
        icon={
          file ? (
            getFileIcon(file)
          ) : tone ? (
            <ToneMark tone={tone} steps={steps} />
          ) : (
            <Icon aria-hidden="true" className="size-4 shrink-0 text-faint" strokeWidth={1.75} />
          )
        }
        steps={steps}
        {...passedOn}
      >
        {label}
      </Fold>
      {open ? (
        <div className="ml-[7px] border-l pl-3.5">
          <Steps steps={steps} {...passedOn} />
        </div>
      ) : null}
    </div>
  );
}

const TONE_ICON: Readonly<Record<WorkTone, LucideIcon>> = {
  deploy: Rocket,
  check: ShieldCheck,
  change: FilePen,
  connect: Plug,
  plan: ListTodo,
  work: Wrench,
};

function ToneMark({ tone, steps }: { tone: WorkTone; steps: readonly ConversationStep[] }) {
  const work = steps.filter(({ ref_type }) => ref_type !== 'change_summary');
  // What was put right since is no failure any more. A look at the page follows the checks, and may find nothing wrong.
  const checked = work.findLast(({ ref_type }) => ref_type === 'verify');
  const failed = [checked, work.at(-1)].some((step) => step?.status === 'failed');
  const Icon = failed ? CircleAlert : TONE_ICON[tone];
  return (
    <Icon
      aria-hidden="true"
      className={cn('size-4 shrink-0', failed ? 'text-danger' : 'text-faint')}
      strokeWidth={1.75}
    />
  );
}

/** The newest of a long row; who wants the rest can have it. */
const SHOWN = 60;

function Steps({ steps, ...passedOn }: PassedOn & { steps: readonly ConversationStep[] }) {
  const [more, setMore] = useKeptState(`more:${steps[0]?.id}`, 0);
  const from = Math.max(0, steps.length - SHOWN - more);
  return (
    <>
      {from > 0 ? (
        <button
          type="button"
          aria-expanded={false}
          onClick={() => setMore(more + 5 * SHOWN)}
          className="bm-focus rounded-sm py-1 text-link text-xs hover:underline"
        >
          Show earlier steps ({from})
        </button>
      ) : null}
      {steps.slice(from).map((step) => (
        <StepLine key={step.id} step={step} {...passedOn} />
      ))}
    </>
  );
}

function Fold({
  open,
  onToggle,
  icon,
  steps,
  children,
  ...passedOn
}: PassedOn & {
  open: boolean;
  onToggle: () => void;
  icon?: ReactNode;
  /** What is folded away. */
  steps: readonly ConversationStep[];
  children: ReactNode;
}) {
  return (
    <>
      <button
        type="button"
        aria-expanded={open}
        onClick={onToggle}
        className="group/fold bm-focus flex min-h-7 max-w-full items-center gap-2 rounded-sm py-1 pr-1 text-left text-muted-foreground text-sm hover:text-foreground"
      >
        {icon}
        <span className="line-clamp-2">{children}</span>
        {open ? null : <UsedApps steps={steps} />}
        <ChevronRight
          aria-hidden="true"
          className={cn(
            'size-3.5 shrink-0 text-faint transition',
            icon && !open && 'opacity-0 group-hover/fold:opacity-100 group-focus-visible/fold:opacity-100',
            open && 'rotate-90',
          )}
        />
      </button>
      {/* What the owner said there belongs to the talk. */}
      {open ? null : <Steps steps={steps.filter(isAnsweredAsk)} {...passedOn} />}
    </>
  );
}

/** More would take the place of the words. */
const SHOWN_APPS = 3;

function UsedApps({ steps }: { steps: readonly ConversationStep[] }) {
  const apps = useMemo(() => connectionsOf(steps), [steps]);
  return apps.slice(0, SHOWN_APPS).map((app) => <ConnectionMark key={app.slug} connection={app} />);
}
