/*
 * Switches a preview to pointing and clicks an element, waiting for the page's own signs before
 * and after.
 */
import type { Locator, Page } from 'playwright-core';

/** Points at something in a preview. */
export async function pointAt(page: Page, element: Locator): Promise<void> {
  await page.getByRole('button', { name: 'Point at an element' }).click();
  await page.getByText('Click what you mean.').waitFor();
  await element.click();
  await page.getByRole('button', { name: "Don't include this" }).waitFor();
}
