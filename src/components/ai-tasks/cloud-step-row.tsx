'use client';

import { CircleSlash, CircleX, ExternalLink } from 'lucide-react';
import Link from 'next/link';
import { type ReactNode, useState } from 'react';
import { firstText, isRecord, recordOf } from '@/common/daemon/json.pure';
import type { TaskStep } from '@/common/records/ai-agent-task';
import { MessageMention } from '@/common/records/mention';
import { listOf, readAs } from '@/common/records/schema';
import { openExternalUrl } from '@/src/components/common/open-links';
import { entityHref, quarnAppHref } from '@/src/components/common/page-links.pure';
import { cardOf, GenUIRenderer } from '@/src/components/conversation/cards/genui-renderer';
import { entityOf } from '@/src/components/conversation/steps/brimlet-steps.pure';
import { CommandLine, foundIn } from '@/src/components/conversation/steps/step-body';
import { StepDiffView } from '@/src/components/conversation/steps/step-file-views';
import { buildDiffLines, commandOfStep } from '@/src/components/conversation/steps/step-reading.pure';
import { formatStepResults } from '@/src/components/conversation/steps/step-results.pure';
import { StepResultsBlock } from '@/src/components/conversation/steps/step-results-block';
import { toolCategoryOf } from '@/src/components/conversation/steps/tool-category.pure';
import { TOOL_ICON } from '@/src/components/conversation/steps/tool-icons';
import { appIsThere } from '@/src/components/conversation/thread/ask-create-app-card';
import { cn, FoldMark, Spinner } from '@/src/components/kit';
import { useProjectApps } from '@/src/quarn-client/use-project-apps';
import { stepToTimelineItem } from './task-timeline.pure';

const LINK = 'bm-focus rounded-sm text-link text-xs hover:underline';

interface StepProps {
  step: TaskStep;
  projectId?: string;
  /** An answer to its card was recorded. */
  onAnswered?: () => void;
}

/** One step of an AI task: its card, or what was done. */
export function AiAgentTaskChatStep({ step, projectId, onAnswered }: StepProps) {
  // A step with a card is left to the card entirely. Both branches return a list item, so the
  // caller has to place this in a list.
  if (!cardOf(step)) return <PlainStep step={step} projectId={projectId} />;
  return (
    <li>
      <GenUIRenderer step={step} taskId={step.ai_agent_task_id} onActionComplete={onAnswered} />
    </li>
  );
}

/** What a step ran and gave back, or why it failed, is one press away. */
function PlainStep({ step, projectId }: Pick<StepProps, 'step' | 'projectId'>) {
  const [open, setOpen] = useState(false);
  const item = stepToTimelineItem(step);
  const { title, summary, detail, technical, status } = item;
  // The bare words "Step failed" say no more than the mark beside the title, so they count as no
  // reason and don't make the row foldable.
  const reason = detail?.kind === 'error' && detail.message !== 'Step failed' ? detail.message : null;
  // Web addresses alone become a button; one that starts with "file:", or a missing one, gives
  // undefined.
  const address =
    detail?.kind === 'browser' && /^https?:\/\//i.test(detail.url ?? '') ? detail.url : undefined;
  const picture = detail?.kind === 'browser' || detail?.kind === 'desktop' ? detail.screenshotUrl : undefined;
  const answer = answerGiven(step);
  // What foundIn reads from the results goes first, and a file edit is the fallback. When this
  // holds something, the command and the reason of a failure are not shown beside it.
  const found = (isRecord(step.results) && foundIn(step.metadata?.ref_type, step.results)) || editOf(step);
  // A link to the entity needs the project, so without one the entity counts as absent and the
  // plain results are shown in its place.
  const entity = projectId ? entityLeftBy(step) : null;
  // Plain results are withheld when a picture, an answer, a found view or an entity already tells
  // them, so that nothing is told twice.
  const results = formatStepResults(picture || answer || found || entity ? null : step.results);
  const command = found ? null : commandOfStep(recordOf(step.metadata?.input));
  // An answer takes the place of the summary. This relies on answerGiven returning undefined
  // rather than an empty text, which ?? would let through.
  const more = answer ?? summary;
  const row = (
    <>
      <StepMark step={step} />
      <span className="min-w-0 flex-1">
        <span className={cn('block', technical && status !== 'failed' && 'text-faint')}>{title}</span>
        {more && more !== title ? (
          <span className="line-clamp-2 block break-words text-muted-foreground text-xs">{more}</span>
        ) : null}
        {answer && projectId && asksForApp(step) ? <MadeApp projectId={projectId} answer={answer} /> : null}
        {projectId && entity ? (
          <Link href={entityHref(projectId, entity.type, entity.id)} className={LINK}>
            {entity.label}
          </Link>
        ) : null}
      </span>
    </>
  );
  // A row with nothing to unfold gets no button. Whatever the open part below can show must be
  // named in this condition too, or a step that has just that would give no way to reach it.
  if (!results.body && !reason && !picture && !address && !found && !command) {
    return <li className="flex items-start gap-2 px-2 py-1.5">{row}</li>;
  }
  return (
    <li>
      <button
        type="button"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        className="bm-focus flex w-full items-start gap-2 rounded-md px-2 py-1.5 text-left hover:bg-accent"
      >
        {row}
        <FoldMark open={open} className="mt-0.5 size-4 shrink-0 text-faint" />
      </button>
      {open ? (
        <div className="mt-1 mb-2 ml-8 space-y-2">
          {address ? (
            <button
              type="button"
              onClick={() => openExternalUrl(address)}
              className="bm-focus flex max-w-full items-center gap-1.5 rounded-sm text-link text-xs hover:underline"
            >
              <span className="truncate">{address}</span>
              <ExternalLink aria-hidden="true" className="size-3 shrink-0" />
            </button>
          ) : null}
          {picture ? (
            // biome-ignore lint/performance/noImgElement: what the agent saw
            <img src={picture} alt="What the agent saw" className="max-h-80 rounded-md border" />
          ) : null}
          {found}
          {command ? <CommandLine command={command} /> : null}
          {reason && !found ? (
            <p className="whitespace-pre-wrap break-words text-danger text-xs">{reason}</p>
          ) : null}
          {results.body && results.body !== reason ? <StepResultsBlock {...results} /> : null}
        </div>
      ) : null}
    </li>
  );
}

/** What an agent on this computer changed in a file, line by line. */
function editOf({ type, status, metadata }: TaskStep): ReactNode {
  // A failed edit changed nothing worth showing as a diff, so it yields null, and PlainStep goes
  // on to the command, the reason and the results.
  const lines = type === 'file_edit' && status !== 'failed' && buildDiffLines(recordOf(metadata?.input));
  return lines ? <StepDiffView lines={lines} /> : null;
}

/** What came of a question that an agent on this computer put to the owner. */
function answerGiven({ metadata, results }: TaskStep): string | undefined {
  // Undefined means that the step is no such question or has no readable results yet; PlainStep
  // then shows its summary.
  if (metadata?.ref_type !== 'local_ask' || !isRecord(results)) return undefined;
  // The two endings without an answer are told in fixed words, before any output is looked at.
  if (results.resolution === 'timeout') return 'This request timed out.';
  if (results.resolution === 'cancelled') return 'This request was cancelled.';
  // Mentions that can't be read count as none. An output "Yes" with a file labelled "rye.txt"
  // becomes "Yes · rye.txt"; with neither, the empty text is turned into undefined.
  const files = readAs(listOf(MessageMention), results.mentions) ?? [];
  return (
    [firstText(results.output), ...files.map(({ label }) => label)].filter(Boolean).join(' · ') || undefined
  );
}

/** What an agent wrote down is read in the project's memory. */
const entityLeftBy = ({ metadata }: TaskStep) =>
  entityOf({ ref_type: firstText(metadata?.ref_type), ref_id: firstText(metadata?.ref_id) });

/**
 * PlainStep checks this before it mounts MadeApp, so the hook there that reads the project's apps
 * doesn't run for other steps.
 */
const asksForApp = ({ metadata }: TaskStep) => recordOf(metadata?.input).askType === 'create_app';

/** Leads to the app that was made for an agent. */
function MadeApp({ projectId, answer }: { projectId: string; answer: string }) {
  const { apps } = useProjectApps(projectId);
  // The answer holds no id, so the app is found by building the same sentence from each name and
  // comparing it whole. An app renamed since then no longer fits and gets no link; of two with the
  // same name the first is taken.
  const app = apps.find(({ name }) => answer === appIsThere(name));
  return app ? (
    <Link href={quarnAppHref(app.id, { projectId })} className={LINK}>
      Open {app.name}
    </Link>
  ) : null;
}

/**
 * Tells the status by shape. The labels "Failed", "Stopped" and "Done" carry it for screen
 * readers, as the icon of a completed step shows the kind of tool instead.
 */
function StepMark({ step: { status, type } }: Pick<StepProps, 'step'>) {
  const look = 'mt-0.5 size-4 shrink-0';
  if (status === 'in_progress') return <Spinner className="mt-0.5 [&_svg]:size-4" />;
  if (status === 'failed') return <CircleX aria-label="Failed" className={cn(look, 'text-danger')} />;
  if (status === 'cancelled') return <CircleSlash aria-label="Stopped" className={cn(look, 'text-faint')} />;
  if (status === 'completed') {
    const category = toolCategoryOf(type);
    // A category without an icon of its own falls back to the default one, which the table must
    // therefore contain.
    const Icon = TOOL_ICON[category] ?? TOOL_ICON.default!;
    // The default category says nothing about the tool, so its icon is coloured as a success;
    // icons of known categories stay muted.
    const tone = category === 'default' ? 'text-success' : 'text-muted-foreground';
    return <Icon aria-label="Done" className={cn(look, tone)} />;
  }
  // Every other status, such as pending, is an empty circle hidden from screen readers.
  return <span aria-hidden="true" className="m-1 mt-1.5 size-2 shrink-0 rounded-full border border-input" />;
}
