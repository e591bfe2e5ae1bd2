/*
 * Writes a talk to the daemon while it goes on: first the talk itself, then its messages and
 * tasks, then its end. All writes hang on one promise, `last`, which also carries the talk's id,
 * so each request starts after the one before it was answered. If the talk got no id, the later
 * writes are skipped.
 */
import type { ApiFetchResult } from '@/common/daemon/envelope';
import { to } from '@/common/daemon/routes';
import type { KeptTalk, NewTalk, SpokenMessage } from '@/common/daemon/routes/conversations';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** A talk as the account keeps it, in the order in which things were said. */
export interface TalkRecord {
  addMessage(message: SpokenMessage): void;
  addTask(taskId: string): void;
  end(): void;
}

/** `onKept` hears the id under which the talk can be read. */
export function recordTalk(talk: NewTalk, onKept: (id: string) => void): TalkRecord {
  const told = async (writing: Promise<ApiFetchResult<KeptTalk>>) => {
    const reply = await writing;
    if (!reply.ok) console.warn('[Voice] Failed to write the conversation down:', reply.error.message);
    return reply.data;
  };
  let last = told(askDaemon({ path: '/voice-talks', method: 'POST', body: talk })).then((kept) => {
    if (!kept?.id) return undefined;
    void desktopApi()?.voiceHoldTalk(kept.id, true);
    // While the cloud can't take it, it can't be shown either.
    if (!kept.isWaiting) onKept(kept.id);
    return kept.id;
  });
  const next = (write: (talkId: string) => Promise<ApiFetchResult<KeptTalk>>) => {
    last = last.then(async (id) => {
      // A reply that isn't ok is only logged in `told`, and the id is handed on all the same, so
      // one refused message doesn't stop the ones after it.
      if (id) await told(write(id));
      return id;
    });
  };
  return {
    addMessage: (body) =>
      next((talkId) =>
        askDaemon({ path: to('/voice-talks/:talkId/messages', { talkId }), method: 'POST', body }),
      ),
    addTask: (taskId) =>
      next((talkId) => {
        const path = to('/voice-talks/:talkId/tasks', { talkId });
        return askDaemon({ path, method: 'POST', body: { task_id: taskId } });
      }),
    end() {
      next((talkId) => {
        const path = to('/voice-talks/:talkId', { talkId });
        return askDaemon({ path, method: 'PATCH', body: { status: 'ended' } });
      });
      // `last` already includes the closing PATCH here, so the hold taken when the talk was
      // created is released only after that was answered.
      void last.then(async (id) => {
        if (id) await desktopApi()?.voiceHoldTalk(id, false);
      });
    },
  };
}
