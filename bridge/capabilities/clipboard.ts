import { copiedImages, readClipboardText, writeClipboardText } from './platform/desktop-services';
import { toPng } from './platform/image-tools';
import type { CapabilityModule } from './types';

/** What the user has copied, or is to paste. */
export const clipboardCapability = {
  readText: async () => ({ text: await readClipboardText() }),

  async writeText(params) {
    const { text } = params;
    if (typeof text !== 'string') throw new Error('The parameter "text" must be a text.');
    await writeClipboardText(text);
    return { success: true, length: text.length };
  },

  /** Always a PNG, whatever was copied. */
  async readImage() {
    for await (const bytes of copiedImages()) {
      const image = toPng(bytes);
      if (!image) continue;
      const { png, width, height } = image;
      return { hasImage: true, data: png.toString('base64'), format: 'png', size: { width, height } };
    }
    return { hasImage: false, data: null };
  },
} satisfies CapabilityModule;
