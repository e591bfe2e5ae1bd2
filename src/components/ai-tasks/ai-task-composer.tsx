'use client';

import { type Ref, useEffect, useRef, useState } from 'react';
import { toast } from 'sonner';
import { isLocalAgentModel } from '@/common/agents/model-ids.pure';
import { askTitle } from '@/common/cards/agent-blocks.pure';
import { type ContextTag, wordsOfPrompt } from '@/common/mentions/context-block.pure';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import type { CloudAttachment } from '@/common/tasks/ai-task-record.pure';
import { messageOf } from '@/common/text/error-message.pure';
import { trackTaskCreated } from '@/src/analytics/analytics';
import { useModelToSend, useOnceKnown } from '@/src/components/agents/use-default-model';
import { useEntered } from '@/src/components/common/use-entered';
import { ComposerField, type ComposerHandle } from '@/src/components/composer/composer-field';
import { COMPOSER_BOX, ComposerToolbar } from '@/src/components/composer/composer-toolbar';
import { AddContext, ContextTags } from '@/src/components/composer/context-tag-input';
import { PromptInput, PromptInputProvider, type WrittenPrompt } from '@/src/components/composer/prompt-input';
import { PromptModelPicker } from '@/src/components/composer/prompt-model-picker';
import { useQuestionFor } from '@/src/components/composer/use-meant-for';
import { type UploadedFile, useUpload } from '@/src/components/composer/use-upload';
import { ErrorNote, useBusy } from '@/src/components/kit';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { useBrimletUserStore } from '@/src/stores/user';
import { promptOf, requestTask } from './start-ai-task';
import { QuestionNotice, type ThreadQuestion } from './thread-question';

const LONGEST = 10_000;
const NONE: readonly never[] = [];

/** Where the next words for a thread are kept, by its first task. */
export const threadDraft = (taskId: string) => `cloud-task:${taskId}`;

export interface AiTaskComposerProps {
  ref?: Ref<ComposerHandle>;
  /** The first task of the thread; without one, what is sent begins a thread. */
  taskId?: string;
  projectId: string;
  /** The folder that the thread is about, where it isn't the project's own. */
  directory?: string | null;
  running?: boolean;
  /** The thread is still being read. */
  opening?: boolean;
  /** What the thread runs on; without one the team's own choice. */
  usualModel?: string | null;
  onSubtaskCreated?: (task: AiAgentTask) => void;
  onCancelTask?: () => unknown;
  /** What an agent of the thread waits to hear: the next words answer it. Null until it is known. */
  question?: ThreadQuestion | null;
  /** The hosted employee whose thread this is; it then does the follow-up too. */
  employeeAiAgentId?: string;
  env?: string;
}

/** Asks for a task in the cloud, or for more in the thread of one, done by whoever is chosen. */
export function AiTaskComposer({
  ref,
  taskId,
  projectId,
  directory,
  running = false,
  opening = false,
  usualModel,
  onSubtaskCreated,
  onCancelTask,
  question,
  employeeAiAgentId,
  env,
}: AiTaskComposerProps) {
  const userId = useBrimletUserStore(({ id }) => id);
  const [chosen, setChosen] = useState<string | null>(null);
  const [offered, knownModel] = useModelToSend(chosen, usualModel);
  const draft = taskId ? threadDraft(taskId) : `tasks:${projectId}`;
  // What the text is about waits beside it.
  const [tags, setTags] = useEntered<readonly ContextTag[]>(`${draft} tags`, NONE);
  const [error, setError] = useState<string | null>(null);
  const { status: bridge } = useBridgeStatus();

  // What couldn't be sent because nobody knew who does it can be sent now.
  useEffect(() => {
    if (offered) setError(null);
  }, [offered]);

  const upload = useUpload('subtask_file', 'Failed to upload', Boolean(employeeAiAgentId));

  const start = (text: string, files: CloudAttachment[], model: string): Promise<AiAgentTask> => {
    const request = {
      ...promptOf(text, tags),
      projectId,
      model,
      files,
      primaryTaskId: taskId,
      directory,
      ...(!taskId && { deviceId: bridge?.deviceId }),
    };
    const employee = employeeAiAgentId ? { id: employeeAiAgentId, userId, env } : undefined;
    // The thread shows what was asked while somebody is still brought to it.
    return requestTask(request, employee, taskId ? onSubtaskCreated : undefined);
  };

  const questionFor = useQuestionFor(question);
  const send = async ({ text, files, answers }: WrittenPrompt<UploadedFile>) => {
    setError(null);
    try {
      const prompt = text.trim();
      if (prompt.length > LONGEST) {
        const most = LONGEST.toLocaleString('en-US');
        throw new Error(`Your message is too long. Please reduce it to ${most} characters or less.`);
      }
      // What is pointed at needs an agent that begins anew.
      const asked = tags.length === 0 ? questionFor(answers) : undefined;
      const sent = files.map(({ path, url, filename: label, note }) => {
        return { type: 'file', label, value: path ?? url, note };
      });
      if (await asked?.onAnswer(wordsOfPrompt(prompt), sent)) return;
      const given = files.map(({ url, path, filename, note }) => ({
        url,
        path,
        description: note || filename,
        name: filename,
      }));
      // An employee works on its own one, whatever this computer has.
      const model = employeeAiAgentId ? (offered ?? '') : await knownModel();
      const task = await start(prompt, given, model);
      trackTaskCreated({
        task_id: task.id,
        project_id: projectId,
        is_followup: taskId !== undefined,
        has_files: files.length > 0,
        has_context_tags: tags.length > 0,
        model,
      });
      if (taskId && (!isLocalAgentModel(model) || employeeAiAgentId))
        toast.success('Follow-up task created!');
      setTags([]);
      onSubtaskCreated?.(task);
    } catch (failure) {
      setError(messageOf(failure) || 'Failed to create task');
      throw failure;
    }
  };
  // Whoever is quicker than the thread is read sends to it all the same, on what it runs on.
  const onceRead = useOnceKnown(opening ? null : true);
  const latestSend = useRef(send);
  latestSend.current = send;
  const [sending, sendNow] = useBusy(async (message: Parameters<typeof send>[0]) => {
    await onceRead();
    await latestSend.current(message);
  });
  return (
    <PromptInputProvider draft={draft}>
      <PromptInput
        early
        globalDrop
        convert={upload}
        onSubmit={sendNow}
        question={question}
        onError={({ message }) => setError(message)}
        onInput={() => setError(null)}
        aria-label={taskId ? 'Follow-up' : 'New task'}
        className={COMPOSER_BOX}
      >
        <ContextTags tags={tags} onTagsChange={setTags} className="px-3.5 pt-3" />
        <QuestionNotice question={question} />
        <ComposerField
          ref={ref}
          projectId={projectId}
          contextTags={tags}
          model={chosen}
          running={running}
          placeholder={
            question
              ? `Answer “${askTitle(question.ask)}”`
              : taskId
                ? 'Ask for a change, or for what comes next'
                : 'Describe a task for an agent to do right away'
          }
        />
        {error ? <ErrorNote compact reason={error} className="mx-3.5 mb-1" /> : null}
        <ComposerToolbar running={running} sending={sending} onStop={onCancelTask}>
          <AddContext tags={tags} onTagsChange={setTags} projectId={projectId} />
          {employeeAiAgentId ? null : (
            <PromptModelPicker selectedModel={offered ?? ''} onModelChange={setChosen} />
          )}
        </ComposerToolbar>
      </PromptInput>
    </PromptInputProvider>
  );
}
