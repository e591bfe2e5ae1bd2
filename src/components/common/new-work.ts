const requests = new EventTarget();

/**
 * New work begins on the project's home. Whoever is there already gets no new page: the keyboard goes on in its field.
 */
export function beginNewWork(): void {
  requests.dispatchEvent(new Event('begin'));
}

export function onNewWork(begin: () => void): () => void {
  requests.addEventListener('begin', begin);
  return () => requests.removeEventListener('begin', begin);
}
