import { isGiven, requiredNumber } from './params.pure';
import { displayFacts } from './platform/desktop-services';
import { captureArea, findDisplay } from './platform/display-shots';
import { firstPixel } from './platform/image-tools';
import {
  isPeekabooAvailable,
  peekabooScreenshot,
  peekabooScreenshotRegion,
  peekabooSee,
} from './platform/macos-desktop';
import { assertScreenRecordingAllowed } from './platform/screen-permission';
import { seeWindowsElements } from './platform/windows-desktop';
import { picture, screenshot } from './screenshot';
import type { CapabilityModule } from './types';

/** An agent's eyes on the screen. */
export const screenCapture = {
  async takeScreenshot(params) {
    assertScreenRecordingAllowed();
    const isChosen = isGiven(params.displayId);
    const { display, index } = findDisplay(isChosen ? requiredNumber(params, 'displayId') : undefined);
    if (await isPeekabooAvailable()) return picture(await peekabooScreenshot(isChosen ? index : undefined));
    return picture(await captureArea(display.area));
  },

  async captureRegion(params) {
    assertScreenRecordingAllowed();
    const region = {
      x: requiredNumber(params, 'x'),
      y: requiredNumber(params, 'y'),
      width: requiredNumber(params, 'width'),
      height: requiredNumber(params, 'height'),
    };
    const capture = (await isPeekabooAvailable()) ? peekabooScreenshotRegion : captureArea;
    return { ...picture(await capture(region)), region };
  },

  async getScreenSize() {
    const { displays, primaryId } = displayFacts();
    const { size, scaleFactor } = displays.find(({ id }) => id === primaryId)!;
    return { ...size, scaleFactor };
  },

  async listDisplays() {
    const displays = displayFacts().displays.map(({ size: _, workAreaSize: __, ...display }) => display);
    return { displays, count: displays.length };
  },

  async getPixelColor(params) {
    assertScreenRecordingAllowed();
    const at = { x: requiredNumber(params, 'x'), y: requiredNumber(params, 'y') };
    return { ...at, color: firstPixel(await captureArea({ ...at, width: 1, height: 1 })) };
  },

  async seeScreen() {
    assertScreenRecordingAllowed();
    if (await isPeekabooAvailable()) {
      const { png, elements } = await peekabooSee();
      return { ...picture(png), elements, elementCount: elements.length };
    }
    const seen = await screenshot.takeScreenshot();
    const elements = (await seeWindowsElements()).map(({ ref, controlType, name, bounds }) => ({
      ref,
      role: controlType,
      label: name,
      bounds,
    }));
    return { ...seen, elements, elementCount: elements.length };
  },
} satisfies CapabilityModule;
