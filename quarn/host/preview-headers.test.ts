/*
 * Checks which addresses may be previews, which frames lose their lock and how response headers
 * are rewritten. Registrations live in one map inside the module, so the tests share page 1 and
 * clear it after each case.
 */
import { afterEach, expect, test, vi } from 'vitest';

vi.mock('@/desktop/runtime', () => ({}));
const preview = await import('./preview-headers');

afterEach(() => preview.clearQuarnPreviewUrls(1));

// Hosted domains count only as the whole host or after a dot at its end, so `vercel.app` at the
// front of another host is refused.
test.each([
  ['http://localhost:3000/x', true],
  ['http://app.localhost:3000', true],
  ['http://0.0.0.0:3000', true],
  ['https://shop-git-abc.vercel.app', true],
  ['https://vercel.app.evil.example', false],
  ['https://localhost.evil.example', false],
  ['https://example.com', false],
  ['file:///etc/hosts', false],
  ['nowhere', false],
])('%s can be a preview: %s', (url, allowed) => {
  expect(preview.registerQuarnPreviewUrl(1, url)).toBe(allowed);
});

test('only frames that a page registered lose their lock', () => {
  preview.registerQuarnPreviewUrl(1, 'http://localhost:3000/start');
  const frame = (url: string, resourceType = 'subFrame', webContentsId?: number) =>
    preview.isRegisteredFrame({ url, resourceType, webContentsId });
  // Only the origin is kept, so `/x` matches though `/start` was registered.
  expect(frame('http://localhost:3000/x', 'subFrame', 1)).toBe(true);
  expect(frame('http://localhost:3000/x', 'subFrame', 2)).toBe(false);
  expect(frame('http://localhost:3000/x', 'mainFrame', 1)).toBe(false);
  expect(preview.isRegisteredPreview('http://localhost:3000/x')).toBe(true);
  expect(preview.isRegisteredPreview('http://localhost:4000/x')).toBe(false);
  // Ports 5000 to 5127 add 128 origins to the first one. Each page keeps 128, so the oldest, port
  // 3000, drops out.
  for (let port = 5000; port < 5128; port++) preview.registerQuarnPreviewUrl(1, `http://localhost:${port}`);
  expect(frame('http://localhost:3000/x', 'subFrame', 1)).toBe(false);
});

test('the app joins those who may frame, and nothing else of a policy changes', () => {
  const patched = preview.patchQuarnPreviewResponseHeaders(
    {
      'X-Frame-Options': ['DENY'],
      'Content-Security-Policy': [
        "default-src 'self'; Frame-Ancestors 'self' https://a.example; script-src 'self'",
        "frame-ancestors 'none'; default-src 'self'",
        "default-src 'self'",
      ],
      'Cache-Control': ['no-store'],
    },
    'http://localhost:51733',
  );
  // `'none'` has to go, as it can't stand beside another source. A policy without
  // `frame-ancestors` gets none added.
  expect(patched).toEqual({
    'Content-Security-Policy': [
      "default-src 'self'; frame-ancestors 'self' https://a.example http://localhost:51733; script-src 'self'",
      "frame-ancestors http://localhost:51733; default-src 'self'",
      "default-src 'self'",
    ],
    'Cache-Control': ['no-store'],
  });
});
