import { parseSystemContext, wordsOfPrompt } from '@/common/mentions/context-block.pure';
import { fileMentionLines } from '@/common/mentions/file-mentions.pure';
import { withoutPaths } from '@/common/tasks/ai-task-record.pure';
import { beginningOf } from '@/common/text/text-clamp.pure';
import type { CreateAppStep } from '@/src/components/apps/create-app-steps';
import { startAppConversation } from '@/src/components/conversation/start-app-conversation';
import { createApp } from '@/src/components/conversation/use-create-app';
import { addNode, createWorkflow, deleteWorkflow } from '@/src/components/workflow/workflow-daemon-client';
import { messageToTeam } from './home-send';
import type { WorkIntent } from './work-intent';

/** The app that was made for a request, so that another try goes on with it. */
export interface MadeApp {
  appId?: string;
}

/** Asks the project's team for software, in an app that is made first where one was wished for. */
export async function startSoftware(
  intent: WorkIntent,
  made: MadeApp,
  onStep: (step: CreateAppStep) => void = () => {},
): Promise<string> {
  const { projectId, prompt, files, contextTags, model, createApp: wish } = intent;
  if (wish && !made.appId) {
    const end = await createApp({ projectId, ...wish }, ({ phase }) => {
      if (phase === 'infra' || phase === 'code') onStep(phase);
    });
    // Its folder is made at the latest when an agent starts to work in it.
    if (!('appId' in end) || !end.appId) throw new Error(end.phase === 'error' ? end.message : undefined);
    made.appId = end.appId;
  }
  onStep('agent');
  const app = wish && made.appId ? { id: made.appId, name: wish.name, type: wish.type } : null;
  const message = messageToTeam(prompt, files, contextTags);
  return startAppConversation({ projectId, app, model, ...message });
}

const LONGEST_NAME = 60;
/** Knows that “at 2 p.m. send it” is one. */
const SENTENCES = new Intl.Segmenter(undefined, { granularity: 'sentence' });
const NOT_SET_UP = 'The automation couldn’t be set up.';

/** Drafts a workflow in which an agent does what was asked for. When it runs is chosen in its editor. */
export async function draftAutomation({
  projectId,
  prompt,
  files,
  contextTags,
}: WorkIntent): Promise<string> {
  const { task, mentions } = messageToTeam(prompt, withoutPaths(files ?? []), contextTags);
  const words = wordsOfPrompt(task);
  // People read and change the instructions.
  const pointed = parseSystemContext(task).tags.map(({ label, value }) => `- ${label} (${value})`);
  const [line = words] = words.split('\n');
  const first = [...SENTENCES.segment(line)][0]?.segment.trim() || line;
  const name = first.length > LONGEST_NAME ? `${beginningOf(first, LONGEST_NAME - 1).trimEnd()}…` : first;
  // Its agent is told all of it. In a description, a time that was changed since would stand for good.
  const { data: workflow, error: refusal } = await createWorkflow({ projectId, payload: { name } });
  if (refusal) throw new Error(`${NOT_SET_UP} ${refusal.message}`);
  const node = {
    name: 'AI agent',
    node_type: 'ai_agent',
    position_x: 320,
    position_y: 160,
    parameters: { instructions: [words, ...fileMentionLines(mentions), ...pointed].join('\n') },
  };
  const { error } = await addNode({ workflowId: workflow.id, payload: node });
  if (!error) return `/quarn/workflow/editor?id=${encodeURIComponent(workflow.id)}&choose=start`;
  await deleteWorkflow(workflow.id);
  throw new Error(`${NOT_SET_UP} ${error.message}`);
}
