// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test, vi } from 'vitest';
import { clearSharedReads } from '@/src/quarn-client/reads';
import { CloudFunctionsPanel } from './functions-panel';
import { NeonObjectStoragePanel } from './object-storage-panel';

/**
 * Shared by all tests and not put back after them: the first turns storage on, the second makes
 * the project shared. The order of the tests therefore matters.
 */
const status = { dedicated: true, neonBackendStorageEnabled: false };
/** Whether the owner allows the switch. */
let allows = false;
/**
 * While true, every request fails, including the one for the status.
 */
let isAway = false;
/**
 * Keyed by the path behind the project. Each answer is a function, so it is made when asked for
 * and reflects `status` at that moment, and the spread keeps later changes out of answers already
 * given. The bucket's name has a space, which shows that it is encoded in the path.
 */
const answers: Record<string, () => unknown> = {
  'neon-backend/status': () => ({ ...status }),
  'neon-storage/buckets': () => [{ id: 'b', bucket_name: 'my pictures', access_level: 'public' }],
  'neon-storage/buckets/my%20pictures/objects': () => ({ objects: [{ key: 'cup.png', size: 1536 }] }),
  'neon-functions': () => [
    { id: 'f', name: null, slug: 'resize' },
    { id: 'g', name: 'Mail', slug: 'mail', invocation_url: 'https://mail.test' },
  ],
};
/**
 * Records every path asked for, so a test can also tell that something was not read.
 */
const asked = vi.fn();
// Stands in for the bridge through which the client sends its requests.
window.quarnApi = {
  fetch: async ({ path, method, body }: { path: string; method?: string; body?: { enabled: boolean } }) => {
    const part = path.replace('/projects/p/', '');
    asked(part);
    if (isAway)
      return { ok: false, status: 0, error: { code: 'unreachable', message: 'The cloud is away.' } };
    // Everything but PATCH counts as a read. A path without an answer succeeds with undefined
    // data.
    if (method !== 'PATCH') return { ok: true, status: 200, data: answers[part]?.() };
    // A refusal leaves `status` untouched, so the next read still says that storage is off.
    if (!allows) return { ok: false, status: 423, error: { code: 'awaiting_approval', message: '' } };
    status.neonBackendStorageEnabled = body!.enabled;
    return { ok: true, status: 200, data: {} };
  },
} as never;

// Reads are shared between components, so they are cleared along with the page. Otherwise answers
// of one test could serve the next.
afterEach(() => {
  cleanup();
  clearSharedReads();
});

// Goes through a refused switch first and an allowed one second, on the same rendered panel.
test('the switch shows what holds, and a bucket is read only while it is open', async () => {
  render(<NeonObjectStoragePanel projectId="p" />);
  const bucket = await screen.findByRole('button', { name: /my pictures/ });
  const toggle = screen.getByRole('switch', { name: 'Object Storage' });
  await userEvent.click(toggle);
  // Waits until the switch can be used again, so the check after it sees the outcome and not the
  // state during the request.
  await vi.waitFor(() => expect(toggle).toHaveProperty('disabled', false));
  expect(toggle.getAttribute('aria-checked')).toBe('false');
  allows = true;
  await userEvent.click(toggle);
  await vi.waitFor(() => expect(toggle.getAttribute('aria-checked')).toBe('true'));

  const objects = 'neon-storage/buckets/my%20pictures/objects';
  // The bucket is on screen by now, so this shows that listing it doesn't read its objects.
  expect(asked).not.toHaveBeenCalledWith(objects);
  await userEvent.click(bucket);
  // The object has 1536 bytes, and 1536 / 1024 is 1.5.
  await screen.findByText('1.5 KB');
  expect(asked).toHaveBeenCalledWith(objects);
});

test('functions without a name or an address are told apart; a shared infrastructure has none', async () => {
  const { unmount } = render(<CloudFunctionsPanel projectId="p" />);
  // "resize" has neither name nor address: its slug stands for the one, "building…" for the other.
  expect((await screen.findByText('resize')).parentElement?.textContent).toContain('building…');
  screen.getByText('https://mail.test');
  unmount();
  // The second render is in the same test, before afterEach runs, so the shared reads are cleared
  // by hand for the new status to be asked for.
  clearSharedReads();
  status.dedicated = false;
  render(<CloudFunctionsPanel projectId="p" />);
  await screen.findByText(/this project is on shared infrastructure/);
  expect(screen.queryByRole('switch')).toBeNull();
});

// A failed status read must not be taken for "not dedicated", which would tell the owner something
// nobody knows.
test('without an answer nothing is said about the infrastructure', async () => {
  isAway = true;
  render(<CloudFunctionsPanel projectId="p" />);
  await screen.findByText('The cloud is away.');
  expect(screen.queryByText(/shared infrastructure/)).toBeNull();
});
