/*
 * Puts together the browser operations that agents call by name, and wraps them all in the same
 * two layers. The inner layer picks the road when a call starts: through the extension, or to the
 * operation listed here. The outer one prepares the standard browser from the settings, adds page
 * events to the answer and cleans error messages, whichever road was taken.
 */
import { stripVTControlCharacters } from 'node:util';
import type { CapabilityModule, CapabilityOperation } from '@/bridge/capabilities/types';
import { actions } from './actions';
import { borderMethods } from './border';
import { onItsRoad } from './extension-road';
import { lifecycle } from './lifecycle';
import { withPageEvents } from './page-events';
import { listBrowserProfiles } from './profiles';
import { reading } from './read';
import { chooseStandardBrowser } from './standard-browser';
import { uploads } from './uploads';

/** What only the Brimlet extension in the owner's browser can do. */
const needsExtension =
  (what: string): CapabilityOperation =>
  async () => {
    // Reached when the call did not go through the extension, which has its own entry under the
    // same name.
    throw new Error(`Chrome extension required for ${what}`);
  };

/**
 * The keys matter: the extension's road is looked up by the same name, and a method that is
 * missing here can't be called at all, even if the extension offers it.
 */
const operations = {
  launchBrowser: lifecycle.launchBrowser,
  listBrowserProfiles,
  closeBrowser: lifecycle.closeBrowser,
  open: reading.open,
  getPageContent: reading.getPageContent,
  screenshot: reading.screenshot,
  extractText: reading.extractText,
  clickElement: actions.clickElement,
  fillForm: actions.fillForm,
  scrapeTable: reading.scrapeTable,
  snapshot: reading.snapshot,
  click: actions.click,
  fill: actions.fill,
  type: actions.type,
  press: actions.press,
  scrollPage: actions.scrollPage,
  evalJs: actions.evalJs,
  getCookies: actions.getCookies,
  connectCDP: lifecycle.connectCDP,
  attachToExistingBrowser: lifecycle.attachToExistingBrowser,
  listTabs: actions.listTabs,
  switchTab: actions.switchTab,
  closeTab: actions.closeTab,
  ...borderMethods,
  notify: needsExtension('browser notifications'),
  download: needsExtension('browser downloads'),
  groupTabs: needsExtension('tab groups'),
  ungroupTabs: needsExtension('tab groups'),
  nativeMessage: needsExtension('native messaging'),
  ...uploads,
} satisfies CapabilityModule;

/** The automation library colours its messages for a terminal. */
const withPlainErrors =
  (operation: CapabilityOperation): CapabilityOperation =>
  async (params, settings) => {
    chooseStandardBrowser(settings);
    try {
      // The await has to stay inside the try, or a failing operation would get past the catch.
      return withPageEvents(await operation(params, settings));
    } catch (error) {
      // The message is changed in place, so callers still get the same error object with its
      // class.
      if (error instanceof Error) error.message = stripVTControlCharacters(error.message).trim();
      throw error;
    }
  };

/** One web browser for all agents: the owner's, where they have let agents in, or else one that the first call starts. */
export const browser = Object.fromEntries(
  Object.entries(operations).map(([name, operation]) => [name, withPlainErrors(onItsRoad(name, operation))]),
) as Readonly<Record<keyof typeof operations, CapabilityOperation>>;
