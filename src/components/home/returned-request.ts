import { keepDraft, readDraft, returnToDraft } from '@/src/components/common/drafts';
import { enter } from '@/src/components/common/use-entered';
import type { AppChoice } from './home-send';
import type { WorkIntent } from './work-intent';

/** What stands around the text on the home screen, by the place where the text is kept. */
export const homeEntries = (draft: string, projectId: string) => ({
  tags: `${draft} tags`,
  app: `${draft} app ${projectId}`,
  /** Where a request that came back was to go. */
  returned: `${draft} returned`,
});

/** A request that couldn't be started is there again as it was asked for, above what was written there since. */
export function returnRequest(draft: string, intent: WorkIntent, isAppMade: boolean): void {
  const { prompt, projectId, destination, contextTags = [], createApp } = intent;
  const isFree = !readDraft(draft);
  returnToDraft(draft, prompt);
  if (!isFree) return;
  const { tags, app, returned } = homeEntries(draft, projectId);
  enter(returned, destination);
  enter(tags, contextTags);
  const choice: AppChoice | null = createApp && !isAppMade ? { kind: 'new', wish: createApp } : null;
  enter(app, choice);
}

/** For another try: out of the home screen again, but nothing else that stands there. */
export function takeRequest(draft: string, { prompt, projectId }: WorkIntent): void {
  const kept = readDraft(draft);
  if (!kept.startsWith(prompt)) return;
  const rest = kept.slice(prompt.length).replace(/^\n/, '');
  keepDraft(draft, rest);
  if (rest) return;
  const { tags, app, returned } = homeEntries(draft, projectId);
  enter(returned, null);
  enter(tags, []);
  enter(app, null);
}
