import { setTimeout as sleep } from 'node:timers/promises';
import type { Locator, Page } from 'playwright-core';

/** More stops than any page has on its way. */
const FAR = 150;

/** A person who has no mouse. `pause` is the time between two keys. */
export function keyboardOf(page: Page, pause = 0) {
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      await page.keyboard.press(key);
      if (pause > 0) await sleep(pause);
    }
  };
  const has = (control: Locator) => control.and(page.locator(':focus')).count();
  /** Goes on with Tab, or another key, until the control has the focus. */
  const goTo = async (control: Locator, key = 'Tab') => {
    await control.first().waitFor();
    for (let steps = 0; steps < FAR; steps++) {
      if (await has(control)) return;
      await page.keyboard.press(key);
    }
    const at = await page.locator(':focus').first().ariaSnapshot().catch(String);
    throw new Error(`${key} doesn't lead to ${control}, but to ${at}`);
  };
  return {
    press,
    goTo,
    type: (text: string) => page.keyboard.type(text),
    /** Goes there and presses it. */
    async use(control: Locator, key = 'Tab') {
      await goTo(control, key);
      await press('Enter');
    },
  };
}
