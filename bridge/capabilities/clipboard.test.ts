import { expect, test, vi } from 'vitest';
import { NativeImage } from '@/stand-ins/desktop/native-image';
import { clipboardCapability } from './clipboard';
import { withCopied } from './platform/desktop-services';

const copied = vi.hoisted(() => ({
  items: [] as { types: string[]; getType(type: string): Promise<Blob> }[],
}));
vi.mock('@/desktop/runtime', async () => ({
  clipboard: {
    read: async () => copied.items,
    writeText: async (text: string) => {
      copied.items = [copy({ 'text/plain': text })];
    },
    write: async (items: typeof copied.items) => {
      copied.items = items;
    },
  },
  ClipboardItem: function item(data: Record<string, Blob>) {
    return { types: Object.keys(data), getType: async (type: string) => data[type] };
  },
  nativeImage: (await import('@/stand-ins/desktop/native-image')).NativeImage,
}));

const copy = (data: Record<string, Uint8Array | string>) => ({
  types: Object.keys(data),
  getType: async (type: string) => new Blob([data[type] as string]),
});

test('gives the first picture that can be read', async () => {
  const size = { width: 7, height: 5 };
  const photo = NativeImage.createFromBitmap(Buffer.alloc(7 * 5 * 4, 255), size).toPNG();
  const gone = { types: ['image/png'], getType: () => Promise.reject(new Error('gone')) };
  copied.items = [copy({ 'text/plain': 'a' }), gone, copy({ 'image/png': 'no picture' })];
  expect(await clipboardCapability.readImage()).toEqual({ hasImage: false, data: null });

  copied.items.push(copy({ 'text/html': '<img>', 'image/x-own': photo }));
  const data = photo.toString('base64');
  expect(await clipboardCapability.readImage()).toEqual({ hasImage: true, format: 'png', size, data });
});

test('lends the clipboard to one at a time, and gives back whatever the owner had copied', async () => {
  copied.items = [copy({ 'image/png': 'a picture' })];
  const textOf = async (type: string) => (await copied.items[0]!.getType(type)).text();
  const paste = () => new Promise((done) => setTimeout(done, 5)).then(() => textOf('text/plain'));
  expect(await Promise.all(['/a.txt', '/b.txt'].map((path) => withCopied(path, paste)))).toEqual([
    '/a.txt',
    '/b.txt',
  ]);
  expect(await textOf('image/png')).toBe('a picture');
});
