'use client';

import { type ReactNode, useState } from 'react';
import { localAgentModelValue } from '@/common/agents/model-ids.pure';
import { selectionContext } from '@/common/mentions/selection-context.pure';
import type { TaskRunner } from '@/common/records/project-task';
import { messageOf } from '@/common/text/error-message.pure';
import {
  localAgentIdFromModel,
  localEffortFromModel,
  localModelFromModel,
} from '@/src/components/agents/local-agent-models';
import { pathOnThisComputer } from '@/src/components/common/file-upload';
import { TaskConnections } from '@/src/components/connections/task-connections';
import { ErrorNote } from '@/src/components/kit';
import { useCanvasSelection } from './canvas-selection';
import { ComposerField, type ComposerFieldProps, type ComposerHandle } from './composer-field';
import type { OpenQuestion } from './composer-notices';
import { COMPOSER_BOX, ComposerToolbar } from './composer-toolbar';
import type { PromptFile } from './prompt-files.pure';
import { PromptInput, PromptInputProvider, type WrittenPrompt } from './prompt-input';
import { PromptModelPicker } from './prompt-model-picker';
import { type ComposedMessage, composeMessage, type Teammates } from './send-target.pure';
import { useQuestionFor } from './use-meant-for';

export interface TaskComposerProps extends ComposerFieldProps {
  /** Names the talk, so that what wasn't sent is there again when one comes back to it. */
  draft?: string;
  /** Who can be addressed. */
  teammates: Teammates;
  /**
   * Without an `agentType` the picker shows nothing as chosen, even if a model is given.
   */
  runOn?: Partial<TaskRunner>;
  /**
   * The picker appears only when this is given.
   */
  onRunOnChange?: (runOn: Partial<TaskRunner>) => void;
  /** What else that choice holds for. */
  runOnNote?: string;
  /** An agent answers; the button then stops it while the field is empty. */
  running?: boolean;
  onStop?: () => unknown;
  /** Resolves once a message can be sent. */
  ready?: () => Promise<unknown>;
  /** Sends the message. Its text and files come back into the field when this fails. */
  onSend: (message: ComposedMessage) => Promise<unknown>;
  /** Takes the message in place of `onSend`, unless that is meant for somebody else. Null until questions are read. */
  question?: OpenQuestion | null;
  /** Above the field. */
  notices?: ReactNode;
  /** Beside the agent picker. */
  controls?: ReactNode;
}

/** Where one writes to the team: text with mentions, files, and the point one has selected in the running app. */
export function TaskComposer({ draft, ...props }: TaskComposerProps) {
  // The key remounts the provider and the form when the talk changes, so an error or a remembered
  // question of one talk doesn't show up in the next.
  return (
    <PromptInputProvider key={draft} draft={draft}>
      <ComposerForm {...props} />
    </PromptInputProvider>
  );
}

export type { ComposerHandle };
export { TaskComposer as AgentComposer };

/**
 * An attachment once it is converted: `send` passes on the path, so it is required here.
 */
interface FileOnDisk extends PromptFile {
  path: string;
}

/**
 * Swaps the browser's `File` for a path that an agent on this computer can open. Without a path it
 * throws, so a message never goes out with an attachment that nobody could read.
 */
async function onThisComputer({ file, ...attachment }: PromptFile & { file: File }): Promise<FileOnDisk> {
  const path = await pathOnThisComputer(file);
  if (!path) throw new Error(`“${file.name}” can’t be read. Attach it again, or remove it.`);
  return { ...attachment, path };
}

function ComposerForm({
  ref,
  projectId,
  placeholder = 'Write to your team',
  teammates,
  folder,
  artifacts,
  locked = false,
  ready,
  onSend,
  question,
  notices,
  running,
  onStop,
  runOn,
  onRunOnChange,
  runOnNote,
  controls,
}: Omit<TaskComposerProps, 'draft'>) {
  // One place for all failures, whether from sending or reported by the input. Typing or another
  // try clears it.
  const [error, setError] = useState<string | null>(null);
  const { selection, select, clear } = useCanvasSelection();

  // Remembers the last question after the prop has turned null, so an answer begun while it was
  // open still finds it.
  const questionFor = useQuestionFor(question);
  const send = async ({ text, files, answers }: WrittenPrompt<FileOnDisk>) => {
    const attached = files.map(({ filename, path, note }) => ({ name: filename, path, note }));
    // Has to come before `clear()`, as the selected element goes into the message as context above
    // its text.
    const message = composeMessage(text, attached, teammates, selection ? [selectionContext(selection)] : []);
    setError(null);
    try {
      // `composeMessage` returns its refusals. Throwing them here sends them down the same path as
      // a failed request, before the selection is cleared.
      if ('error' in message) throw new Error(message.error);
      clear();
      // A message that names a teammate is not an answer: `@[agent:Designer](r1) yes` goes to
      // `onSend` even while a question is open. Otherwise `onAnswer` gets it first, and `onSend`
      // still follows when there is no matching question or `onAnswer` resolves to something
      // falsy.
      const isAnswer = !message.target && (await questionFor(answers)?.onAnswer(message));
      if (!isAnswer) await onSend(message);
    } catch (failure) {
      // Puts back the element that was cleared above, so that another try is about the same thing.
      if (selection) select(selection);
      setError(messageOf(failure) || 'That couldn’t be sent. Try again.');
      // The input has to see the rejection: swallowed here, `onSubmit` would resolve as if the
      // message had been sent, and the words and files wouldn't come back.
      throw failure;
    }
  };
  return (
    <PromptInput<FileOnDisk>
      convert={onThisComputer}
      globalDrop
      ready={ready}
      onSubmit={send}
      question={question}
      onError={({ message }) => setError(message)}
      onInput={() => setError(null)}
      aria-label="Message"
      className={COMPOSER_BOX}
    >
      <div className="px-1.5 pt-1.5 empty:hidden">{notices}</div>
      <ComposerField
        ref={ref}
        projectId={projectId}
        placeholder={question ? `Answer “${question.text}”` : placeholder}
        teammates={teammates}
        folder={folder}
        artifacts={artifacts}
        locked={locked}
        running={running}
      />
      {error ? (
        <div className="px-3.5 pb-1">
          <ErrorNote compact reason={error} />
        </div>
      ) : null}
      <ComposerToolbar locked={locked} running={running} onStop={onStop}>
        <TaskConnections projectId={projectId} disabled={Boolean(locked)} />
        {onRunOnChange ? (
          <RunOnPicker runOn={runOn} note={runOnNote} locked={locked} onChange={onRunOnChange} />
        ) : null}
        {controls}
      </ComposerToolbar>
    </PromptInput>
  );
}

/**
 * The picker knows a single id, while the owner keeps agent, model and effort apart. The choice is
 * packed into one id for display and taken apart again on a change. Cloud models are left out,
 * since the helpers used here read local ids.
 */
function RunOnPicker({
  runOn,
  note,
  locked,
  onChange,
}: Pick<TaskComposerProps, 'runOn' | 'locked'> & {
  note?: string;
  /**
   * Gets all three fields at once, so the model or effort of the agent chosen before can't linger.
   * Where the id names no model or effort, an empty text is passed instead of undefined: when
   * sent, empty means the tool's own default, while an absent field leaves the choice to the
   * daemon.
   */
  onChange: (runOn: Partial<TaskRunner>) => void;
}) {
  return (
    <PromptModelPicker
      byStep
      withCloud={false}
      label="Who answers"
      note={note}
      selectedModel={runOn?.agentType ? localAgentModelValue(runOn.agentType, runOn.model, runOn.effort) : ''}
      disabled={Boolean(locked)}
      onModelChange={(id) =>
        onChange({
          agentType: localAgentIdFromModel(id),
          model: localModelFromModel(id) ?? '',
          effort: localEffortFromModel(id) ?? '',
        })
      }
    />
  );
}
