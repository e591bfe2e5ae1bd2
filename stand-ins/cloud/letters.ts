import type { Cloud } from './cloud';

/**
 * Puts a letter into the outbox. No mail leaves this computer, so the log shows what its reader needs; tests
 * read the outbox itself.
 */
export function sendLetter(
  cloud: Cloud,
  to: string,
  subject: string,
  text: string,
  links: string[] = [],
): void {
  cloud.store.insert('letter', '', { to, subject, text, links });
  if (!cloud.testing)
    console.log(`[cloud] Letter to ${to}: ${subject}${links.map((link) => `\n  ${link}`).join('')}`);
}
