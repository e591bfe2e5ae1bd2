'use client';

import { useRef, useState } from 'react';
import { toast } from 'sonner';
import {
  isLocalAgentModel,
  localAgentIdFromModel,
  localEffortFromModel,
  localModelFromModel,
} from '@/common/agents/model-ids.pure';
import { type ContextTag, contextBlock, wordsOfPrompt } from '@/common/mentions/context-block.pure';
import { parseMentions, stripMentions } from '@/common/mentions/mention-tokens.pure';
import type { AiAgentTask } from '@/common/records/ai-agent-task';
import { messageOf } from '@/common/text/error-message.pure';
import { promptOf, requestTask } from '@/src/components/ai-tasks/start-ai-task';
import type { ThreadQuestion } from '@/src/components/ai-tasks/thread-question';
import { checkInPlace, pathOnThisComputer } from '@/src/components/common/file-upload';
import type { WrittenPrompt } from '@/src/components/composer/prompt-input';
import { useQuestionFor } from '@/src/components/composer/use-meant-for';
import { useBridgeStatus } from '@/src/quarn-client/use-bridge-status';
import { getOrCreateProjectWorkspacePath } from '@/src/quarn-client/use-project-folder';
import { notifyLocalAgentStarted, useLocalAgentSend } from './use-local-agent-send';
import type { TaskFiles } from './use-task-files';

export interface ChatSendOptions {
  projectId: string | null;
  model: string;
  tags: readonly ContextTag[];
  uploads: TaskFiles;
  /** What is sent goes on from this task. */
  primaryTask?: AiAgentTask;
  /** The folder of this computer that the request is about, where it isn't the project's own. */
  folder?: string | null;
  /** It is asked beside the files, where it is found again. */
  isCollab?: boolean;
  /** What an agent of the thread waits to hear: the next words answer it. Null until it is known. */
  question?: ThreadQuestion | null;
  onCreated: (task: AiAgentTask) => void;
  /** An agent of this computer took the request; it answers at that address of the app. */
  onHandedOver?: (href: string) => void;
  /** Leads to where that is. Without it agents of this computer answer in the thread, like those of the cloud. */
  onWatch?: (href: string) => void;
}

/** Hands a request to an agent of the cloud, or to one of this computer. What can't be sent stays in the field. */
export function useChatSend(options: ChatSendOptions) {
  const { projectId, model, tags, uploads, primaryTask, folder, isCollab, question } = options;
  const { onCreated, onHandedOver, onWatch } = options;
  const { status } = useBridgeStatus();
  const agent = localAgentIdFromModel(model) ?? '';
  const local = useLocalAgentSend({
    projectId,
    agentType: agent,
    model: localModelFromModel(model),
    effort: localEffortFromModel(model),
  });
  const busy = useRef(false);
  const [problem, setProblem] = useState<{ reason?: string } | null>(null);

  const attachedFiles = () =>
    Promise.all(
      uploads.files.map(async ({ file, url, description, name }) => {
        await checkInPlace(url, name);
        return { url, description, name, path: (await pathOnThisComputer(file)) ?? url };
      }),
    );

  const fileMentions = async () =>
    (await attachedFiles()).map(({ name, path, description }) => ({
      type: 'file',
      label: name,
      value: path,
      note: description,
    }));

  /** Hands it to the project's channel, where the agents of this computer answer. */
  const handOver = async (text: string, project: string, watch: (href: string) => void) => {
    const cwd = await getOrCreateProjectWorkspacePath(project);
    if (!cwd) throw new Error('Could not set up a local workspace for this project.');
    const mentions = [...parseMentions(text), ...(await fileMentions())];
    const started = await local.send(contextBlock(tags) + stripMentions(text), { cwd, mentions });
    if (!started) throw new Error(); // The hook knows why.
    notifyLocalAgentStarted({ push: watch }, started.href, agent);
    onHandedOver?.(started.href);
  };

  const questionFor = useQuestionFor(question);
  /** What is pointed at needs an agent that begins anew. */
  const answer = async ({ text, answers }: WrittenPrompt): Promise<boolean> => {
    const asked = questionFor(answers);
    if (!asked || tags.length > 0) return false;
    return asked.onAnswer(wordsOfPrompt(text), await fileMentions());
  };

  const startTask = async (text: string, project: string) => {
    const request = {
      ...promptOf(text, tags),
      projectId: project,
      model,
      primaryTaskId: primaryTask?.id,
      files: await attachedFiles(),
      deviceId: status?.deviceId,
      directory: primaryTask ? primaryTask.directory : folder,
      isCollab,
    };
    onCreated(await requestTask(request));
  };

  /** What it rejects stays in the field. */
  const send = async (prompt: WrittenPrompt) => {
    const { text, files } = prompt;
    if (busy.current) throw new Error('One request at a time.');
    const attached = uploads.files;
    if (attached.some(({ isUploading }) => isUploading)) {
      toast.info('Please wait for files to finish uploading');
      throw new Error('Files are still on their way.');
    }
    busy.current = true;
    setProblem(null);
    try {
      if (!projectId) {
        throw new Error('No project selected. Please select a project in the main window first.');
      }
      if (files.length > 0) throw new Error('Say what the files are for and attach them, then send.');
      const isAnswered = await answer(prompt);
      if (!isAnswered && isLocalAgentModel(model) && onWatch) await handOver(text, projectId, onWatch);
      else if (!isAnswered) await startTask(text, projectId);
      for (const { id } of attached) uploads.remove(id);
    } catch (failure) {
      setProblem({ reason: messageOf(failure) || undefined });
      throw failure;
    } finally {
      busy.current = false;
    }
  };
  return {
    send,
    problem: problem && (problem.reason ?? local.error),
    report: (reason: string) => setProblem({ reason }),
    /** What kept it back is done. */
    settle: () => setProblem(null),
  };
}
