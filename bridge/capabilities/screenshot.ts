import { captureArea, findDisplay } from './platform/display-shots';
import { assertScreenRecordingAllowed } from './platform/screen-permission';
import type { CapabilityModule } from './types';

/** A picture as every capability answers one. It travels as text and is kept nowhere. */
export const picture = (png: Uint8Array) => ({
  data: Buffer.from(png).toString('base64'),
  format: 'png' as const,
  timestamp: Date.now(),
});

/** What the primary display shows. */
export const screenshot = {
  async takeScreenshot() {
    assertScreenRecordingAllowed();
    return picture(await captureArea(findDisplay(undefined).display.area));
  },
} satisfies CapabilityModule;
