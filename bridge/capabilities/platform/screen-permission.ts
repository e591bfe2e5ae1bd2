import { desktopCapturer, systemPreferences } from '@/desktop/runtime';

/**
 * Without its permission macOS gives pictures that show nothing but the wallpaper, and an agent would take that for the
 * user's screen. So none is taken then.
 */
class ScreenRecordingPermissionError extends Error {
  override readonly name = 'ScreenRecordingPermissionError';
  readonly code = 'SCREEN_RECORDING_DENIED';
}

export function assertScreenRecordingAllowed(): void {
  const reason = screenRecordingBlockedReason();
  if (reason) throw new ScreenRecordingPermissionError(reason);
}

export function screenRecordingBlockedReason(platform = process.platform): string | undefined {
  if (platform !== 'darwin') return undefined;
  let status: string;
  try {
    status = systemPreferences.getMediaAccessStatus('screen');
  } catch {
    return undefined; // That it can't be read is no refusal.
  }
  if (status === 'granted') return undefined;
  if (status !== 'not-determined') return DENIED;
  nudgeSystemPrompt();
  return NOT_ASKED;
}

const NOT_ASKED =
  'Brimlet has not been given permission to see your screen yet, so a screenshot would show only your wallpaper — not your windows. macOS should be asking you now: allow Brimlet under Screen Recording, then quit and reopen Brimlet and try again.';
const DENIED =
  'Brimlet is not allowed to see your screen, so a screenshot would show only your wallpaper — not your windows. Turn Brimlet on under System Settings > Privacy & Security > Screen Recording, then quit and reopen Brimlet. (On a work machine this can be locked by your IT policy.)';

let promptNudged = false;

/** macOS asks the user only when an application tries to see the screen. */
function nudgeSystemPrompt(): void {
  if (promptNudged) return;
  promptNudged = true;
  void (async () =>
    desktopCapturer.getSources({ types: ['screen'], thumbnailSize: { width: 1, height: 1 } }))().catch(
    () => {},
  );
}
