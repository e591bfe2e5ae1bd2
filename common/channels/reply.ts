/** How the answer to a page's request travels: a failure is thrown again on the page's side. */
export type PageChannelReply = { value: unknown } | { failure: string };
