import type { ReactNode } from 'react';
import type { AgentAsk } from '@/common/cards/agent-blocks.pure';
import type {
  ConversationArtifact,
  ConversationMessage,
  ConversationStep,
} from '@/common/records/conversation';
import type { ProjectTask, TaskRunner } from '@/common/records/project-task';
import type { Wording } from '@/src/components/conversation/steps/work-log.pure';
import type { Openers } from '@/src/components/files/openers';

/** Who looks at the conversation. */
export interface Viewer {
  id?: string | null;
  name?: string | null;
  avatarUrl?: string | null;
  initials?: string | null;
}

/** A step of the plan, as its task lists it. */
export interface ThreadSubtask
  extends Pick<ProjectTask, 'id' | 'title' | 'status'>,
    Partial<
      Pick<
        ProjectTask,
        'summary' | 'role' | 'startedAt' | 'resultSummary' | 'agentType' | 'agentModel' | 'agentEffort'
      >
    > {
  /** When it was begun for the last time, where it had to be done again. */
  resumedAt?: string | null;
  /** The agent that failed at it the time before; absent when it is not being tried again. */
  failedOn?: string | null;
}

/** An app that an agent would like the project to have. */
export interface ProposedApp {
  name: string;
  type: string;
  framework?: string;
  /** What its owner wants of it. */
  description?: string;
}

/**
 * An answer to an agent's question. A secret stays apart from texts on purpose: it goes where it is kept,
 * and the conversation hears only that it was given.
 */
export type AskAnswer = {
  ask: AgentAsk;
  /** The message that asks; null for a question that an agent put outside its text. */
  sourceMessageId: string | null;
} & ({ text: string } | { secret: string });

export interface TaskThreadProps extends Openers {
  /** All that has been read so far, oldest first; unchanged records stay the same objects. */
  messages: readonly ConversationMessage[];
  steps: readonly ConversationStep[];
  artifacts?: readonly ConversationArtifact[];
  subtasks?: readonly ThreadSubtask[];
  /** The first page is on its way. */
  loading?: boolean;
  /** Older messages that can still be read. */
  earlier?: { hasMore: boolean; busy?: boolean; onLoad: () => Promise<unknown> };

  viewer: Viewer;
  /** Who works for this task unless a message or subtask says otherwise. */
  runsOn?: Partial<TaskRunner>;
  /** The task's folder on this computer. */
  cwd?: string | null;
  task?: { status?: string | null; approvalState?: string | null };

  /** No manager speaks here: answers are signed with the agent tool that wrote them. */
  signedByTool?: boolean;
  /** An agent works for this conversation now. */
  running?: boolean;
  /** It answers in the conversation itself, and not only does a step of the plan. */
  answering?: boolean;
  /** Subtasks with a live run; null or absent while the daemon hasn't said. */
  activeSubtaskIds?: readonly string[] | null;
  /** Questions that agents wait with outside their text. They stand under the newest turn. */
  pendingAsks?: readonly AgentAsk[];

  /** Sends a text as the person's next message: a suggestion, a picked option. */
  onSend?: (text: string) => unknown;
  onAnswerAsk?: (answer: AskAnswer) => unknown;
  /** Makes the app that an agent asked for, or throws with the reason why it couldn't. */
  onCreateApp?: (app: ProposedApp) => Promise<unknown>;
  onStop?: () => unknown;
  onStopSubtask?: (subtask: ThreadSubtask) => unknown;
  onRemoveSubtask?: (subtask: ThreadSubtask) => unknown;
  onShowSubtasks?: () => void;
  /** A step with its output, which lists leave out. */
  onLoadStepDetail?: (step: ConversationStep) => Promise<ConversationStep | null | undefined>;

  /** The plan's decision card; it stands under the turn that proposed the plan. */
  decision?: ReactNode;
  /** Draws the questions that can be answered now, other than for a new app; without it each is a card of its own. */
  renderAsks?: (
    asks: readonly AgentAsk[],
    options: { sourceMessageId: string | null; disabled: boolean },
  ) => ReactNode;
  /** What a subtask is about: its files and addresses. */
  renderSubtaskBrief?: (subtask: ThreadSubtask) => ReactNode;
  /** Buttons to what a finished subtask built. */
  renderSeeIt?: (subtask: ThreadSubtask) => ReactNode;
  /** What some steps of an answer add up to; without it they are counted by kind. */
  wording?: Wording;
  /** Stands above the first message. */
  opening?: ReactNode;
  /** In place of the list while nothing was said. */
  empty?: ReactNode;
}

/** What a page can ask of a thread that it shows. */
export interface TaskThreadHandle {
  /** Brings a message into view; false when it hasn't been read yet. */
  scrollToMessage: (messageId: string, words?: string) => boolean;
  scrollToBottom: () => void;
}
