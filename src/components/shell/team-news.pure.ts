/*
 * Compares two states of a project's feed and turns what is new in the later one into sentences to
 * be told. Asks, attention items and finished tasks are each compared by a key, and the results
 * come in that order. Entries that vanished, or that changed without changing their key, bring
 * nothing. Each sentence carries a test that takes an address and says whether the page there
 * tells of it already, so the caller can decide between speaking and staying silent. Nothing is
 * kept between calls: the caller holds the earlier state.
 */
import { agentProductName } from '@/common/agents/agent-catalogue';
import { BROKEN_OFF, type ConsoleAsk, type ConsolePayload } from '@/common/daemon/console';
import { attentionWords, isNewToOwner } from '@/common/tasks/attention-words.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import { sessionsOf } from '@/src/components/console/guidance.pure';

type Feed = Pick<ConsolePayload, 'apps' | 'unattached' | 'asks' | 'attention' | 'handedOver'>;

/** Whether a link leads to where one is. */
function leadsHere(href: string | undefined, address: string): boolean {
  if (!href) return false;
  // The base only lets relative links be parsed. The address may have more parameters than the
  // link, but not fewer: a link to /a?x=1 matches /a?x=1&y=2 and doesn't match /a.
  const [here, there] = [new URL(address, 'http://app'), new URL(href, 'http://app')];
  return (
    here.pathname === there.pathname &&
    [...there.searchParams].every(([name, value]) => here.searchParams.get(name) === value)
  );
}

export interface News {
  text: string;
  /** Whether the page with this address tells of it itself. */
  isShownAt: (address: string) => boolean;
}

/** What came up in a project between two looks at it, as sentences. */
export function teamNews(before: Feed, now: Feed): News[] {
  const sessions = sessionsOf(now as ConsolePayload);
  // The check for an id comes first because every address includes the empty string.
  const shows = (address: string, id?: string) => Boolean(id) && address.includes(id!);
  const question = ({ type, runKey, taskId, title, message, href }: ConsoleAsk): News => {
    // The session gives the asking agent's name and its channel. If none matches, the sentence
    // says "An agent", and the task and the link still decide where it is shown.
    const session = sessions.find((one) => one.runKey === runKey);
    const who = session?.agent ? agentProductName(session.agent) : 'An agent';
    return {
      text:
        type === BROKEN_OFF
          ? `A request didn’t get its answer: ${wordsOnly(title ?? '')}`
          : `${who} has a question: ${wordsOnly(title || message || '')}`,
      isShownAt: (address) =>
        shows(address, taskId) || shows(address, session?.channelId) || leadsHere(href, address),
    };
  };
  const ofTask = (text: string, taskId?: string): News => ({
    text,
    isShownAt: (address) => shows(address, taskId),
  });
  const added = <T>(list: (feed: Feed) => readonly T[], idOf: (one: T) => string) => {
    // Only the keys of the earlier list matter: with a and b before, and b and c now, c alone is
    // new.
    const known = new Set(list(before).map(idOf));
    return list(now).filter((one) => !known.has(idOf(one)));
  };
  return [
    ...added(
      ({ asks }) => asks,
      ({ id }) => id,
    ).map(question),
    ...added(
      ({ attention }) => attention,
      // A plan that was being made is news again once it waits.
      ({ id, proposal }) => `${id} ${proposal}`,
    )
      .filter(isNewToOwner)
      .map((item) => ofTask(`${attentionWords(item).title}: ${item.title}`, item.taskId)),
    ...added(
      ({ handedOver }) => handedOver,
      ({ taskId }) => taskId,
    ).map(({ title, taskId }) => ofTask(`${title} is finished.`, taskId)),
  ];
}
