import type { InspectPreviewInput } from '@/common/channels/quarn';
import { isNonce } from '@/common/design/frame-messages';
import { messageOf } from '@/common/text/error-message.pure';
import type { WebFrameMain } from '@/desktop/runtime';
import { inspectorProgram } from '@/quarn/daemon/design/inspector-script';
import { isQuarnHostedPreviewUrl } from './preview-headers';

/**
 * Brings the inspector into the preview at that address, one of the frames of a page of the app. Apps come from servers of their
 * own, which add nothing to them, and a page can't reach into a frame of another origin: only the process can.
 */
export async function inspectPreview(
  frames: readonly WebFrameMain[],
  { url, nonce }: InspectPreviewInput,
): Promise<boolean> {
  if (!isQuarnHostedPreviewUrl(url) || !isNonce(nonce)) return false;
  const { origin } = new URL(url);
  const frame = frames.find((one) => URL.canParse(one.url) && new URL(one.url).origin === origin);
  if (!frame) return false;
  try {
    await frame.executeJavaScript(inspectorProgram(nonce));
    return true;
  } catch (error) {
    console.warn('[Brimlet] A preview could not be inspected:', messageOf(error));
    return false;
  }
}
