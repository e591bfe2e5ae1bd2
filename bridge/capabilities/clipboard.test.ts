import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { clipboardCapability } from './clipboard';

const copied = vi.hoisted(() => ({
  items: [] as { types: string[]; getType(type: string): Promise<Blob> }[],
}));
vi.mock('@/main/desktop', () => ({ clipboard: { read: async () => copied.items } }));
vi.mock('@/main/voice-hud', () => ({}));

const copy = (data: Record<string, Uint8Array | string>) => ({
  types: Object.keys(data),
  getType: async (type: string) => new Blob([data[type] as string]),
});

test('gives the first picture that can be read as a PNG, whatever was copied', async () => {
  const photo = await sharp({ create: { width: 7, height: 5, channels: 3, background: 'red' } })
    .jpeg()
    .toBuffer();
  const gone = { types: ['image/png'], getType: () => Promise.reject(new Error('gone')) };
  copied.items = [copy({ 'text/plain': 'a' }), gone, copy({ 'image/png': 'no picture' })];
  expect(await clipboardCapability.readImage()).toEqual({ hasImage: false, data: null });

  copied.items.push(copy({ 'text/html': '<img>', 'image/jpeg': photo }));
  const image = await clipboardCapability.readImage();
  expect(image).toMatchObject({ hasImage: true, format: 'png', size: { width: 7, height: 5 } });
  expect(await sharp(Buffer.from(image.data ?? '', 'base64')).metadata()).toMatchObject({
    format: 'png',
    width: 7,
  });
});
