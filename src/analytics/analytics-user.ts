import { keepInBrowser, recall, rememberedText } from '@/src/quarn-client/remembered';

const STORED = 'brimlet-analytics-user';

/** Who the events are about: the signed-in user, else an id that means nobody in particular. */
export function currentUserId(): string {
  const stored = recall(STORED, rememberedText);
  if (stored) return stored;
  const anonymous = crypto.randomUUID();
  rememberUser(anonymous);
  return anonymous;
}

export const rememberUser = (id: string | null) => keepInBrowser(STORED, id || null);
