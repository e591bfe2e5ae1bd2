import type { Page } from 'playwright-core';
import { paramTextOr } from '@/bridge/capabilities/params.pure';
import type { CapabilityModule } from '@/bridge/capabilities/types';
import { inTime } from './in-time';
import {
  AGENT_BORDER_ID,
  BORDER,
  BORDER_HIDDEN,
  drawBorder,
  eraseBorder,
  setRule,
} from './page-scripts.pure';
import { browserSession, openPage } from './state';

/** A glowing frame around the page tells its owner that an agent is at work there. */

const injectAgentBorder = (page: Page) => inTime(PATIENCE, page.evaluate(drawBorder, BORDER));
export const removeAgentBorder = (page: Page) =>
  inTime(PATIENCE, page.evaluate(eraseBorder, AGENT_BORDER_ID));

const PATIENCE = 5_000;

/** The frame is for the owner's eyes: a picture that is taken meanwhile shows the page alone. */
export async function withoutBorder<T>(page: Page, takePicture: () => Promise<T>): Promise<T> {
  const hide = (on: boolean) => inTime(PATIENCE, page.evaluate(setRule, { rule: BORDER_HIDDEN, on }));
  await hide(true).catch(() => {});
  try {
    return await takePicture();
  } finally {
    hide(false).catch(() => {});
  }
}

/** Turns the border on and draws it again after each load, which empties the page. Never fails. */
export async function autoInjectBorder(page: Page): Promise<void> {
  cleanupBorderListener();
  browserSession.borderActive = true;
  const redraw = () => {
    if (browserSession.borderActive) injectAgentBorder(page).catch(() => {}); // It may be closed by now.
  };
  page.on('load', redraw);
  browserSession.borderNavigationCleanup = () => page.off('load', redraw);
  await injectAgentBorder(page).catch((error: unknown) =>
    console.warn('[browser] Failed to inject agent border:', error),
  );
}

export function cleanupBorderListener(): void {
  browserSession.borderNavigationCleanup?.();
  browserSession.borderNavigationCleanup = undefined;
}

export const borderMethods = {
  async showAgentActivityBorder(params) {
    const color = paramTextOr(params.color, 'blue');
    browserSession.borderActive = true;
    const page = openPage();
    if (!page) {
      throw new Error(
        'No active browser page. Use attachToExistingBrowser, launchBrowser, or open a URL first.',
      );
    }
    await injectAgentBorder(page);
    return { success: true, color, page: page.url() };
  },

  async hideAgentActivityBorder() {
    browserSession.borderActive = false;
    const page = openPage();
    if (!page) return { success: true, message: 'No active page' };
    cleanupBorderListener();
    await removeAgentBorder(page);
    return { success: true };
  },
} satisfies CapabilityModule;
