/*
 * Tests access to the microphone and throws an error with words for the user when it is refused.
 * The desktop app, where there is one, asks the system first; then the page opens a stream as the
 * real test.
 */
import { messageOf } from '@/common/text/error-message.pure';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** Asks the system and then the page for the microphone, so that a refusal is told in words that help. */
export async function checkMicrophone(): Promise<void> {
  const api = desktopApi();
  const access = await api?.getMediaAccessStatus('microphone').catch(() => null);
  if (access && access.status !== 'granted') {
    const asked = await api?.requestMediaAccess('microphone').catch(() => null);
    // Only a clear refusal ends here. A request that failed gives null and leaves the verdict to
    // the page.
    if (asked && !asked.granted) {
      throw new Error(
        'Microphone access was denied. Please enable it in System Settings → Privacy & Security → Microphone, then restart Brimlet.',
      );
    }
  }
  try {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: true });
    // The stream was only a test; unless its tracks are stopped, the microphone stays in use.
    for (const track of stream.getTracks()) track.stop();
  } catch (error) {
    console.warn('[Voice] Microphone permission check failed:', error);
    const denied = ['NotAllowedError', 'PermissionDeniedError'].includes((error as Error).name);
    throw new Error(
      denied
        ? 'Microphone permission denied. Please allow microphone access in your system settings and restart Brimlet.'
        : `Microphone error: ${messageOf(error)}`,
    );
  }
}
