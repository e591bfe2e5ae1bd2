import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { desktopApi } from '@/src/quarn-client/desktop-api';

/** A talk as the account keeps it, in the order in which things were said. */
export interface TalkRecord {
  add(list: 'messages' | 'tasks', entry: object): void;
  end(): void;
}

/** `onKept` hears the id under which the talk can be read. */
export function recordTalk(talk: object, onKept: (id: string) => void): TalkRecord {
  const send = async (method: 'POST' | 'PATCH', path: string, body: object) => {
    const reply = await askDaemon<{ id: string; isWaiting: boolean }>({
      path: `/voice-talks${path}`,
      method,
      body,
    });
    if (!reply.ok) console.warn('[Voice] Failed to write the conversation down:', reply.error.message);
    return reply.data;
  };
  let last = send('POST', '', talk).then((kept) => {
    if (kept) void desktopApi()?.voiceHoldTalk(kept.id, true);
    // While the cloud can't take it, it can't be shown either.
    if (kept && !kept.isWaiting) onKept(kept.id);
    return kept?.id;
  });
  const next = (method: 'POST' | 'PATCH', list: string, body: object) => {
    last = last.then(async (id) => {
      if (id) await send(method, `/${encodeURIComponent(id)}${list}`, body);
      return id;
    });
  };
  return {
    add: (list, entry) => next('POST', `/${list}`, entry),
    end() {
      next('PATCH', '', { status: 'ended' });
      void last.then(async (id) => {
        if (id) await desktopApi()?.voiceHoldTalk(id, false);
      });
    },
  };
}
