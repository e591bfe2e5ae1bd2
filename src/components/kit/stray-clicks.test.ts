// @vitest-environment jsdom
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import { ignoreStrayClicks } from './stray-clicks';

let stop = () => {};
afterEach(() => stop());

test('the second half of a double click presses only what the first one has pressed', async () => {
  stop = ignoreStrayClicks();
  const pressed: string[] = [];
  let menus = 0;
  const button = (name: string) => {
    const element = document.body.appendChild(document.createElement('button'));
    element.addEventListener('click', () => pressed.push(name));
    element.addEventListener('pointerdown', () => menus++);
    return element;
  };
  const [publish, close] = [button('publish'), button('close')];
  const click = (element: HTMLElement, detail: number) => {
    element.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }));
    for (const type of ['mousedown', 'click']) {
      element.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }));
    }
  };
  click(publish, 1);
  publish.remove();
  click(close, 2);
  expect([pressed, menus]).toEqual([['publish'], 1]);
  await sleep(600);
  click(close, 1);
  click(close, 2);
  // By keyboard.
  close.click();
  expect(pressed).toEqual(['publish', 'close', 'close', 'close']);
});
