/** What the command center's feed is told by those who don't know it: lower areas and the pages' channels. */
export interface ConsoleFeedSignals {
  refresh(): void;
  reset(): void;
  /** `pageId` is the window that shows the command center. */
  subscribe(pageId: number, options: Record<string, unknown>): void;
  unsubscribe(pageId: number): void;
  setExpanded(pageId: number, expanded: boolean): void;
  notifyAgentRequest(
    projectId: string | undefined,
    title: string,
    body: string | undefined,
    href: string,
  ): void;
}

let feed: ConsoleFeedSignals | undefined;

/** The feed connects itself once it runs; until then nobody watches and the calls below do nothing. */
export function connectConsoleFeed(signals: ConsoleFeedSignals | undefined): void {
  feed = signals;
}

export function consoleFeed(): ConsoleFeedSignals | undefined {
  return feed;
}

/** Reads the command center's state at once in place of at the next tick. */
export function refreshConsoleFeed(): void {
  feed?.refresh();
}

/** Another project was selected: what was known of the last one counts no more. */
export function resetConsoleFeed(): void {
  feed?.reset();
}

/** Announces a question of an agent to the owner. `href` is the page that shows it. */
export const notifyAgentRequest: ConsoleFeedSignals['notifyAgentRequest'] = (projectId, title, body, href) =>
  feed?.notifyAgentRequest(projectId, title, body, href);
