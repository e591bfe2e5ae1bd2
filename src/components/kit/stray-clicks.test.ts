// @vitest-environment jsdom
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import { ignoreStrayClicks, offerFocus } from './stray-clicks';

let stop = () => {};
// The listeners sit on window and outlive the emptied body; left there, they would act in the next
// test too.
afterEach(() => {
  stop();
  document.body.innerHTML = '';
});

/**
 * One press, with detail as its place in a row of clicks. Coordinates stay 0, so all presses count
 * as the same place and only time, target and detail decide.
 */
const click = (element: HTMLElement, detail: number) => {
  element.dispatchEvent(new MouseEvent('pointerdown', { bubbles: true }));
  for (const type of ['mousedown', 'click']) {
    element.dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }));
  }
};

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
  click(publish, 1);
  publish.remove();
  // Another button less than 500 ms after the first press: stray, so neither its pointerdown nor
  // its click arrives, and menus stays at 1.
  click(close, 2);
  expect([pressed, menus]).toEqual([['publish'], 1]);
  await sleep(600);
  click(close, 1);
  // The same button again, and it folds nothing: its window is 0 ms, so both clicks count.
  click(close, 2);
  // By keyboard.
  close.click();
  expect(pressed).toEqual(['publish', 'close', 'close', 'close']);
});

test('a double click leaves open what it has opened: a dialog over the page, or a list below its button', () => {
  stop = ignoreStrayClicks();
  document.body.innerHTML =
    '<button id="new"></button><button id="list" aria-expanded="false"></button><div></div>';
  const [dialog, list] = [document.getElementById('new')!, document.getElementById('list')!];
  const page = document.querySelector('div')!;
  const pressed: string[] = [];
  page.addEventListener('pointerdown', () => pressed.push('page'));
  list.addEventListener('click', () => pressed.push('list'));
  click(dialog, 1);
  click(page, 2);
  // The stray press on the page hasn't replaced the first one, so this is still measured from the
  // button "new". Its pointerdown is held back, but a click with detail 1 gets through.
  click(list, 1);
  click(list, 2);
  expect(pressed).toEqual(['list']);
});

test.each(['<button aria-expanded="false"></button>', '<details><summary></summary></details>'])(
  'a fold stays as a double click has put it, and follows whoever has seen that: %s',
  async (fold) => {
    stop = ignoreStrayClicks();
    document.body.innerHTML = fold;
    const list = document.querySelector<HTMLElement>('button, summary')!;
    let pressed = 0;
    list.addEventListener('click', () => pressed++);
    click(list, 1);
    click(list, 2);
    expect(pressed).toBe(1);
    // It still counts as one long double click.
    for (const count of [3, 4]) {
      // 300 ms is past the 250 in which a second press on a fold is dropped, so 3 and 4 both get
      // through: 1 + 2 = 3.
      await sleep(300);
      click(list, count);
    }
    expect(pressed).toBe(3);
  },
);

test('a key that is pressed twice does nothing where the focus has moved by itself meanwhile', () => {
  stop = ignoreStrayClicks();
  document.body.innerHTML = '<button></button><input>';
  const [button, field] = [document.querySelector('button')!, document.querySelector('input')!];
  // Answers false when the key was held back, as dispatchEvent does after preventDefault.
  const press = (element: HTMLElement, key = 'Enter') =>
    element.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  // The order matters: a keydown forgets what was offered the focus, so the offer has to come
  // after it.
  const open = () => {
    press(button);
    offerFocus(field);
  };
  open();
  expect([press(field), press(field)]).toEqual([false, false]);
  open();
  // Typing clears the remembered key, so the next Enter is no second one.
  field.dispatchEvent(new Event('input', { bubbles: true }));
  expect(press(field)).toBe(true);
  open();
  // Tab becomes the remembered key and clears the offer, so the Enter after it counts as new.
  expect([press(field, 'Tab'), press(field)]).toEqual([true, true]);
  // The same button twice, such as "+".
  expect([press(button), press(button)]).toEqual([true, true]);
});
