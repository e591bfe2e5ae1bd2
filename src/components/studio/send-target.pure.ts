import { parseQuarnAppMentionValue, splitMentions } from '@/common/mentions/mention-tokens.pure';
import type { AppRecord } from '@/common/records/app';
import type { MessageMention } from '@/common/records/mention';
import { searchText } from '@/common/text/search-text.pure';

/** Which apps a message in the studio is about: what was chosen, what it names, or the app one looks at. */

type NamedApp = Pick<AppRecord, 'id' | 'name'>;

type AppMatch<App extends NamedApp = NamedApp> =
  | { kind: 'none' }
  | { kind: 'matched'; app: App; token: string }
  | { kind: 'ambiguous'; token: string; candidates: App[] };

/** Not in an address of mail, and not the scope of a package. */
const TYPED = /(?<![\w@./])@([\p{L}\p{N}][\p{L}\p{M}\p{N}_-]*)(?![\w/-]*\/)/gu;

const key = (name: string) => searchText(name).replace(/[^\p{L}\p{M}\p{N}]/gu, '');

/** The app that somebody means who types "@" and its name, or how it begins. */
function matchAppMention<App extends NamedApp>(token: string, apps: readonly App[]): AppMatch<App> {
  const wanted = key(token);
  if (!wanted) return { kind: 'none' };
  const exact = apps.filter(({ name }) => key(name) === wanted);
  const candidates = exact.length > 0 ? exact : apps.filter(({ name }) => key(name).startsWith(wanted));
  const [app] = candidates;
  if (!app) return { kind: 'none' };
  return candidates.length > 1 ? { kind: 'ambiguous', token, candidates } : { kind: 'matched', app, token };
}

export interface SendTarget<App extends NamedApp = NamedApp> {
  /** The agent works in the folder of this one. */
  app: App;
  /** It may change these as well. */
  others: readonly { app: App; token: string }[];
}

export function resolveSendTarget<App extends NamedApp>({
  picked,
  shown,
  apps,
  text,
  mentions,
}: {
  picked?: App;
  shown: App;
  apps: readonly App[];
  text: string;
  mentions: readonly MessageMention[];
}): SendTarget<App> | { error: string } {
  const named = new Map<App, string>();
  for (const { type, value, label } of mentions) {
    const id = type === 'quarn_app' && parseQuarnAppMentionValue(value)?.appId;
    const app = apps.find((one) => one.id === id);
    if (app) named.set(app, label);
  }
  // With one app there is nothing to tell apart.
  const typed = apps.length < 2 ? [] : splitMentions(text, mentions).segments;
  for (const segment of typed) {
    if (segment.kind !== 'text') continue;
    for (const [, token = ''] of segment.text.matchAll(TYPED)) {
      const match = matchAppMention(token, apps);
      if (match.kind === 'matched' && !named.has(match.app)) named.set(match.app, token);
      if (match.kind !== 'ambiguous' || picked) continue;
      const names = match.candidates.map(({ name }) => name).join(' or ');
      return {
        error: `"@${token}" could mean ${names}. Pick one from the app selector, or name it exactly.`,
      };
    }
  }
  const [first] = named.keys();
  const app = picked ?? (named.has(shown) ? shown : first) ?? shown;
  // "Make it like @shop": the agent has to know what "it" is.
  if (!picked && !named.has(shown)) named.set(shown, shown.name);
  return { app, others: [...named].flatMap(([one, token]) => (one === app ? [] : [{ app: one, token }])) };
}
