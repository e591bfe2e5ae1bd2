/** Messages with secrets that a channel keeps masked, as their owner wrote them. By message; never stored. */
const asWritten = new Map<string, string>();

/** What an agent is told of a message. Asked again from the channel, it needs the secrets, too. */
export function requestAsWritten(messageId: string, kept: string, written?: string): string {
  if (written && written !== kept) asWritten.set(messageId, written);
  return asWritten.get(messageId) ?? kept;
}

/** For another owner: their agents are told none of it. */
export const forgetWrittenRequests = (): void => asWritten.clear();
