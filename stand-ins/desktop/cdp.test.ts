/*
 * Feeds a `CdpConnection` from a plain stream in place of a browser, and checks the order in which
 * an answer and the event behind it are heard.
 */
import { PassThrough } from 'node:stream';
import { expect, test } from 'vitest';
import { CdpConnection } from './cdp';

test('whoever waits for an answer hears it before what was told behind it, also where both arrive at once', async () => {
  const from = new PassThrough();
  const { browser } = new CdpConnection(new PassThrough(), from);
  const heard: string[] = [];
  browser.on('Target.targetDestroyed', ({ targetId }) => heard.push(targetId));
  const asked = browser.send('Browser.getVersion').then(({ product }) => heard.push(product));
  const messages = [
    { id: 1, result: { product: 'the answer' } },
    { method: 'Target.targetDestroyed', params: { targetId: 'what came behind it' } },
  ];
  // One write carries both texts. The `id` of 1 matches because a new connection numbers its first
  // `send` so.
  from.write(messages.map((message) => `${JSON.stringify(message)}\0`).join(''));
  await asked;
  await expect.poll(() => heard).toEqual(['the answer', 'what came behind it']);
});
