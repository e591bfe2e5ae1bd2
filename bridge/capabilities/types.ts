import type { CapabilityParams } from '@/common/bridge/bridge-types';
import type { DesktopConfiguration } from '@/common/records/desktop-configuration';
import type { VoiceHudContent } from '@/common/records/voice-hud-content';

/** How the owner wants this computer used in the project that a call comes from. */
export interface ProjectConfiguration extends DesktopConfiguration {
  projectId?: string;
  /** Folders whose files are closed: who looks for names finds none there. */
  isProtected?: (folder: string) => boolean;
}

/**
 * One thing this computer does for an agent. It reads and converts what it needs of the parameters itself: they come
 * from outside, unchecked. A failure is thrown, with a message that the agent gets word for word.
 */
export type CapabilityOperation = (
  params: CapabilityParams,
  settings?: ProjectConfiguration,
) => Promise<unknown>;

/** The operations of one capability by name, in the order in which they are listed. */
export type CapabilityModule = Readonly<Record<string, CapabilityOperation>>;

/** Shows something in the activity panel and on the voice HUD, if that is open. */
export type ShowOnHud = (content: VoiceHudContent) => void;
