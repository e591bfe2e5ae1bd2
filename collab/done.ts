import type { Done } from '@/common/channels/files';

/** Turns a failure into an answer, for pages that show its words. */
export async function done(work: () => unknown): Promise<Done> {
  try {
    await work();
    return { success: true };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  }
}

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
