import { showBox } from '@/bridge/capabilities/platform/desktop-services';
import { inTime } from './in-time';

/** How long the owner has for an answer. */
const CONSENT_DIALOG_TIMEOUT_MS = 60_000;

interface Question {
  title: string;
  message: string;
  /** The first one refuses, and so does closing the box. */
  buttons: string[];
  /** What the Enter key presses. */
  defaultId?: number;
}

/** The index of the pressed button; nothing when the owner isn't there. A later answer changes nothing. */
export const askBrowserOwner = ({ defaultId = 0, ...question }: Question): Promise<number | undefined> =>
  inTime(
    CONSENT_DIALOG_TIMEOUT_MS,
    showBox({ type: 'question', ...question, defaultId, cancelId: 0, noLink: true }),
  ).catch(() => undefined);
