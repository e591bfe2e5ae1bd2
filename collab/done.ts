import type { FileOutcome } from '@/common/channels/files';
import { failureInWords, messageOf } from '@/common/text/error-message.pure';

/** Turns a failure into an answer, for pages that show its words. */
export async function done(work: () => unknown): Promise<FileOutcome> {
  try {
    await work();
    return { success: true };
  } catch (error) {
    return { success: false, error: failureInWords(messageOf(error)) };
  }
}
