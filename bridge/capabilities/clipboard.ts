import { copiedImages, readClipboardText, writeClipboardText } from './platform/desktop-services';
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
    const { default: sharp } = await import('sharp');
    for await (const bytes of copiedImages()) {
      const image = await sharp(bytes)
        .png()
        .toBuffer({ resolveWithObject: true })
        .catch(() => undefined);
      if (!image) continue;
      const { width, height } = image.info;
      return {
        hasImage: true,
        data: image.data.toString('base64'),
        format: 'png',
        size: { width, height },
      };
    }
    return { hasImage: false, data: null };
  },
} satisfies CapabilityModule;
