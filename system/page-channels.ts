import type {
  PagePushes,
  PageRequests,
  PushChannel,
  RequestAnswer,
  RequestArgs,
  RequestChannel,
} from '@/common/channels';

/** The page a request came from. Only pages of the app's own page server ever get this far. */
export interface PageCaller {
  /** Id of the calling page; `sendTo` reaches it again. */
  pageId: number;
  url: string;
}

export type PageAnswer<C extends RequestChannel> = (
  caller: PageCaller,
  ...args: RequestArgs<C>
) => RequestAnswer<C> | Promise<RequestAnswer<C>>;

/** How any part of the process talks to the pages, without knowing what a window is. */
export interface PageChannels {
  /** Answers a channel. Returns the function that stops answering it. */
  handle<C extends RequestChannel>(channel: C, answer: PageAnswer<C>): () => void;
  /** Sends to every open window. */
  broadcast<C extends PushChannel>(channel: C, payload: PagePushes[C]): void;
  /** Sends to one page; a page that is gone is skipped. */
  sendTo<C extends PushChannel>(pageId: number, channel: C, payload: PagePushes[C]): void;
}

const noPages: PageChannels = { handle: () => () => {}, broadcast: () => {}, sendTo: () => {} };
let current = noPages;

/** The shell hands the channels over once; without a shell (tests, plain Node) nobody listens. */
export function setPageChannels(channels: PageChannels | undefined): void {
  current = channels ?? noPages;
}

export function pageChannels(): PageChannels {
  return current;
}

export type PageAnswers<Family> = { [C in keyof Family & RequestChannel]: PageAnswer<C> };

/**
 * Answers a family of channels, all of them in one place: the type check names one that is left out. Returns the
 * function that stops answering.
 */
export function answerPages<Family extends Partial<PageRequests>>(answers: PageAnswers<Family>): () => void {
  const stops = Object.entries(answers).map(([channel, answer]) =>
    current.handle(channel as RequestChannel, answer as PageAnswer<RequestChannel>),
  );
  return () => {
    for (const stop of stops) stop();
  };
}
