'use client';

import { Paperclip } from 'lucide-react';
import { useMemo, useState } from 'react';
import { parseSystemContext, wordsOfPrompt } from '@/common/mentions/context-block.pure';
import type { AiAgentTask, TaskArtifact, TaskStep } from '@/common/records/ai-agent-task';
import { plural } from '@/common/text/title-case.pure';
import { AiTaskSteps, closingWords } from '@/src/components/ai-tasks/ai-task-steps';
import { isAtHand } from '@/src/components/ai-tasks/cloud-artifact-tile';
import { SentTags } from '@/src/components/composer/sent-prompt';
import { AgentWordsInBrief } from '@/src/components/conversation/thread/agent-words';
import { isWorking } from '@/src/components/conversation/use-ai-task';
import { deduplicateArtifacts } from '@/src/components/files/merge-artifacts.pure';
import { TaskArtifactsDialog } from '@/src/components/files/task-artifacts-dialog';
import { TaskArtifactsStorySection } from '@/src/components/files/task-artifacts-story';
import { LocalArtifactGrid } from '@/src/components/folders/local-artifact-card';
import { Button, Spinner, type Status, StatusDot } from '@/src/components/kit';

/**
 * These are also the props of the card below, which only reads them: steps and artifacts come
 * beside the task record, not inside it.
 */
export interface VoiceTask {
  task: AiAgentTask;
  steps: readonly TaskStep[];
  artifacts: readonly TaskArtifact[];
}

/**
 * A status gives the word in the card's header and the look of its dot. Pending and cancelled
 * share the idle dot, so only the word tells them apart.
 */
const STATUS: Readonly<Record<string, [label: string, dot: Status]>> = {
  pending: ['Pending', 'idle'],
  in_progress: ['Working', 'working'],
  completed: ['Done', 'success'],
  failed: ['Failed', 'failed'],
  waiting_human: ['Waiting', 'waiting'],
  cancelled: ['Cancelled', 'idle'],
};

/** A task that was started in a conversation: where it stands, what its agents did and what they made. */
export function VoiceTaskCard({ task, steps, artifacts }: VoiceTask) {
  // Collapsed, the card shows the latest step or the closing words in brief; opened, both give way
  // to the full list of steps.
  const [open, setOpen] = useState(false);
  // Independent of `open`: the dialog with the cloud files is mounted only while this is true, and
  // it can be opened with the steps hidden.
  const [showsAll, setShowsAll] = useState(false);
  // A status that has no entry is shown as pending, so the destructuring doesn't meet undefined.
  const [label, dot] = STATUS[task.status] ?? STATUS.pending!;
  // Parsed again only when the prompt's text changes, not on a render that merely brings new
  // steps.
  const { tags } = useMemo(() => parseSystemContext(task.task), [task.task]);
  // Duplicates go before the split below, so the header's count equals both groups together: of 5
  // files with 2 at hand, the header says 5, Deliverables says 2, and 3 go to the cloud section.
  const made = useMemo(() => deduplicateArtifacts(artifacts), [artifacts]);
  const here = made.filter(isAtHand);
  // The cloud section and the dialog take bare artifacts, so the item around each is taken off;
  // the local grid gets its items whole.
  const inCloud = made.filter((item) => !isAtHand(item)).map(({ artifact }) => artifact);
  const { done, closing } = closingWords(steps);
  // With closing words there is no latest step, so the line in the header and the brief below it
  // don't appear together. While nothing is done yet, `at(-1)` is undefined and the line stays
  // away.
  const last = closing ? null : done.at(-1);
  // When no words are left of the prompt, its raw text stands in, and a fixed title if that is
  // empty too, because this also labels the section for screen readers.
  const title = wordsOfPrompt(task.task) || task.task || 'Untitled task';
  return (
    <section
      aria-label={title}
      className="space-y-2 rounded-lg border bg-surface p-3"
      style={{ animation: 'voice-bubble-in 0.35s ease-out' }}
    >
      <header className="flex items-start gap-2">
        <span className="mt-1.5">
          <StatusDot status={dot} size={7} />
        </span>
        <div className="min-w-0 flex-1 space-y-1">
          <SentTags tags={tags} />
          <p className="break-words font-medium">{title}</p>
          <p className="flex items-center gap-2 text-muted-foreground text-xs">
            {task.status === 'in_progress' ? <Spinner label={label} /> : label}
            {made.length > 0 ? (
              <span className="flex items-center gap-1" title={plural(made.length, 'file')}>
                <Paperclip aria-hidden="true" className="size-3" />
                {made.length}
              </span>
            ) : null}
          </p>
          {task.status === 'failed' && task.error_message ? (
            <p className="break-words text-danger text-xs">{task.error_message}</p>
          ) : null}
          {!open && last ? (
            <p className="truncate text-muted-foreground text-xs">{last.description || last.name}</p>
          ) : null}
        </div>
      </header>
      {closing && !open ? <AgentWordsInBrief content={closing.description ?? ''} /> : null}
      {done.length > 0 ? (
        <Button
          size="xs"
          variant="ghost"
          className="-ml-2"
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        >
          {open ? 'Hide' : 'Show'} {plural(done.length, 'step')}
        </Button>
      ) : null}
      {open ? <AiTaskSteps task={task} steps={steps} settled={!isWorking(task)} /> : null}
      {here.length > 0 ? (
        <div className="space-y-2">
          <h4 className="flex justify-between text-xs">
            <span className="font-medium">Deliverables</span>
            <span className="text-faint">{plural(here.length, 'file')}</span>
          </h4>
          <LocalArtifactGrid artifacts={here} />
        </div>
      ) : null}
      <TaskArtifactsStorySection artifacts={inCloud} onViewAllClick={() => setShowsAll(true)} />
      {showsAll ? <TaskArtifactsDialog artifacts={inCloud} onClose={() => setShowsAll(false)} /> : null}
    </section>
  );
}
