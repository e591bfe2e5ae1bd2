/** One thing that the voice assistant, or an agent it started, shows over the other windows. `clear` takes all away. */
export type VoiceHudContent =
  | {
      type: 'task_progress';
      /** May begin with the context that the task was given. */
      taskName: string;
      currentStep: number;
      totalSteps: number;
      stepDescription: string;
      status: 'pending' | 'in_progress' | 'completed' | 'failed';
      agent?: VoiceHudAgent;
    }
  | {
      type: 'step_result';
      stepName: string;
      status: 'completed' | 'failed';
      resultText: string;
      screenshotUrl?: string;
      stepType?: string;
      description?: string;
      metadata?: Record<string, unknown>;
      stepResults?: unknown;
      errorMessage?: string;
      agent?: VoiceHudAgent;
      artifacts?: readonly { name: string }[];
    }
  | {
      type: 'artifact';
      artifactType: VoiceHudArtifactType;
      title: string;
      content: string;
      imageUrl?: string;
      url?: string;
      mimeType?: string;
    }
  | { type: 'message'; text: string; source: 'user' | 'agent' | 'system' }
  | { type: 'clear' };

export type VoiceHudArtifactType =
  | 'text'
  | 'image'
  | 'screenshot'
  | 'video'
  | 'audio'
  | 'code'
  | 'json'
  | 'csv'
  | 'link'
  | 'html'
  | 'pdf'
  | 'file';

/** Who runs the task that an item is about. */
export interface VoiceHudAgent {
  id: string;
  name: string;
  icon?: string;
  isLocal: boolean;
}
