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
  return isNonce(nonce) && runInPreview(frames, url, inspectorProgram(nonce));
}

/**
 * A page that is gone by now gives way to the first one. An address with a "#" would only be gone to within the page, and a form
 * that was sent isn't sent again.
 */
const LOAD_ANEW = `void fetch(location.href).then(({ status }) => status === 404, () => false).then((isGone) =>
  isGone ? location.replace('/') : location.hash ? location.reload() : location.replace(location.href))`;

/** Whoever looks at a page of an app further in stays there while its code changes. */
export const reloadPreview = (frames: readonly WebFrameMain[], url: string) =>
  runInPreview(frames, url, LOAD_ANEW);

async function runInPreview(frames: readonly WebFrameMain[], url: string, program: string): Promise<boolean> {
  if (!isQuarnHostedPreviewUrl(url)) return false;
  const { origin } = new URL(url);
  const frame = frames.find((one) => URL.canParse(one.url) && new URL(one.url).origin === origin);
  if (!frame) return false;
  try {
    await frame.executeJavaScript(program);
    return true;
  } catch (error) {
    console.warn('[Brimlet] A preview could not be reached:', messageOf(error));
    return false;
  }
}
