const STORED = 'brimlet-analytics-user';

/** Who the events are about: the signed-in user, else an id that means nobody in particular. */
export function currentUserId(): string {
  const stored = localStorage.getItem(STORED);
  if (stored) return stored;
  const anonymous = crypto.randomUUID();
  localStorage.setItem(STORED, anonymous);
  return anonymous;
}

export function rememberUser(id: string | null): void {
  if (id) localStorage.setItem(STORED, id);
  else localStorage.removeItem(STORED);
}
