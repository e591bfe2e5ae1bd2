import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';

/** Points at something in a preview, and once more where the preview wasn't ready to be pointed at. */
export async function pointAt(page: Page, element: Locator): Promise<void> {
  const start = page.getByRole('button', { name: 'Point at an element' });
  const pointedAt = page.getByRole('button', { name: "Don't include this" });
  await expect
    .poll(async () => {
      if ((await pointedAt.count()) > 0) return true;
      if ((await start.getAttribute('aria-pressed')) === 'false') await start.click();
      await element.click();
      return (await pointedAt.count()) > 0;
    })
    .toBe(true);
}
