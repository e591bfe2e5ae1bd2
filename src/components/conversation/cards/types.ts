import type { GenUIState } from '@/common/cards/card-answer.pure';

export type { GenUIState };

export type GenUIActionType = 'approve' | 'submit' | 'select' | 'execute' | 'dismiss' | 'cancel';

/** The part of a step's metadata that makes it a card. */
export interface GenUIStepMeta {
  /** Names the card in the registry. */
  genui_type: string;
  genui_data: Record<string, unknown>;
  genui_state?: GenUIState | null;
  /** Where the agent waits for the answer. */
  waitpoint_token_url?: string;
  waitpoint_public_access_token?: string;
}

export interface GenUICardProps {
  /** As the agent wrote it: each card reads it with care. */
  data: Record<string, unknown>;
  /** The answer; null while nobody has given one. */
  state: GenUIState | null;
  stepStatus: string;
  /** The agent still writes the card. */
  isStreaming: boolean;
  /** Tells in the end whether the answer stands, or was taken back because it couldn't be recorded. */
  onAction: (type: GenUIActionType, data: Record<string, unknown>) => Promise<boolean>;
}

/** Whether a card waits for its answer. */
export const isInteractive = ({ state, stepStatus }: Pick<GenUICardProps, 'state' | 'stepStatus'>) =>
  state === null && stepStatus === 'in_progress';
