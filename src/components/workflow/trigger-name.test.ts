/*
 * Checks two rules for trigger names. A name made from what a trigger does follows a change while
 * one that its owner chose stays, and the words beside a name don't repeat it. Both tests run from
 * tables, with one trigger per row.
 */
import { expect, test } from 'vitest';
import { nameAfterChange, scheduleBeside, webhookName } from './trigger-name.pure';

const schedule = (cron: string) => ({ schedule: { cron, timezone: 'UTC' } });
const webhook = (method: string) => ({ webhook: { method, path: '/orders' } });

test.each([
  ['Schedule (*/5 * * * *)', schedule('*/5 * * * *'), schedule('0 9 * * *'), 'Schedule (0 9 * * *)'],
  ['Every 5 minutes', schedule('*/5 * * * *'), schedule('0 9 * * *'), 'Daily at 09:00'],
  ['Every 1 hour at :00', schedule('0 */1 * * *'), schedule('0 */2 * * *'), 'Every 2 hours at :00'],
  [webhookName('POST'), webhook('POST'), webhook('GET'), 'Webhook (GET)'],
  ['Before work', schedule('0 8 * * *'), schedule('0 9 * * *'), 'Before work'],
  ['Schedule', schedule('0 8 * * *'), schedule('0 9 * * *'), 'Schedule'],
  ['New message', { app_event: { trigger_slug: 'GMAIL_NEW_MESSAGE' } }, { app_event: {} }, 'New message'],
])('the trigger "%s", which did %j and now does %j, is called "%s"', (name, before, after, wanted) => {
  expect(nameAfterChange(name, before, after)).toBe(wanted);
});

// Columns are name, cron, expected words and an optional zone. The rows with Asia/Tokyo rest on
// `ownTimeZone()` being another zone, as a zone is shown only where it differs.
test.each([
  ['Every minute', '* * * * *', undefined],
  ['Every 1 minute', '*/1 * * * *', undefined],
  ['Schedule (* * * * *)', '* * * * *', 'Every minute'],
  ['Before work', '0 8 * * *', 'Daily at 08:00'],
  ['Before work', '0 8 * * *', 'Daily at 08:00 (Asia/Tokyo)', 'Asia/Tokyo'],
  ['Daily at 08:00', '0 8 * * *', 'Asia/Tokyo', 'Asia/Tokyo'],
])('beside the name "%s" of %s stands "%s"', (name, cron, words, timezone?: string) => {
  expect(scheduleBeside(name, { configuration: { schedule: { cron, timezone } } })).toBe(words);
});
