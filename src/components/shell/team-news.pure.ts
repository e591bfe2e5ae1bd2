import { agentProductName } from '@/common/agents/agent-catalogue';
import { BROKEN_OFF, type ConsoleAsk, type ConsolePayload } from '@/common/daemon/console';
import { attentionWords, isNews } from '@/common/tasks/attention-words.pure';
import { wordsOnly } from '@/common/text/words-only.pure';
import { sessionsOf } from '@/src/components/console/guidance.pure';

type Feed = Pick<ConsolePayload, 'apps' | 'unattached' | 'asks' | 'attention' | 'handedOver'>;

/** Whether a link leads to where one is. */
function leadsHere(href: string | undefined, address: string): boolean {
  if (!href) return false;
  const [here, there] = [new URL(address, 'http://app'), new URL(href, 'http://app')];
  return (
    here.pathname === there.pathname &&
    [...there.searchParams].every(([name, value]) => here.searchParams.get(name) === value)
  );
}

/** What came up in a project between two looks at it, as sentences. `address` is that of the page: what it shows is heard there. */
export function teamNews(before: Feed, now: Feed, address: string): string[] {
  const sessions = sessionsOf(now as ConsolePayload);
  const isShown = (id?: string) => Boolean(id) && address.includes(id!);
  const question = ({ type, runKey, taskId, title, message, href }: ConsoleAsk) => {
    const session = sessions.find((one) => one.runKey === runKey);
    if (isShown(taskId) || isShown(session?.channelId) || leadsHere(href, address)) return [];
    if (type === BROKEN_OFF) return [`A request didn’t get its answer: ${wordsOnly(title ?? '')}`];
    const who = session?.agent ? agentProductName(session.agent) : 'An agent';
    return [`${who} has a question: ${wordsOnly(title || message || '')}`];
  };
  const added = <T>(list: (feed: Feed) => readonly T[], idOf: (one: T) => string) => {
    const known = new Set(list(before).map(idOf));
    return list(now).filter((one) => !known.has(idOf(one)));
  };
  return [
    ...added(
      ({ asks }) => asks,
      ({ id }) => id,
    ).flatMap(question),
    ...added(
      ({ attention }) => attention,
      // A plan that was being made is news again once it waits.
      ({ id, proposal }) => `${id} ${proposal}`,
    )
      .filter((item) => isNews(item) && !isShown(item.taskId))
      .map((item) => `${attentionWords(item).title}: ${item.title}`),
    ...added(
      ({ handedOver }) => handedOver,
      ({ taskId }) => taskId,
    )
      .filter(({ taskId }) => !isShown(taskId))
      .map(({ title }) => `${title} is finished.`),
  ];
}
