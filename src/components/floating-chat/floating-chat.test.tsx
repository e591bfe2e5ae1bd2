// @vitest-environment jsdom
import { act, renderHook } from '@testing-library/react';
import { expect, test, vi } from 'vitest';
import { byDay, type ChatNotification, countsOf, shorten } from './notifications.pure';
import { useTaskFiles } from './use-task-files';

/**
 * `vi.mock` calls are moved above the imports, so what their factories use must be hoisted as
 * well. Each entry is an upload that waits for the test to answer it.
 */
const uploads = vi.hoisted(() => [] as { file_name: string; done: (url: string) => void }[]);
vi.mock('@/src/actions/storage', () => ({
  uploadImage: ({ file_name }: { file_name: string }) =>
    new Promise((done, fail) => {
      // An empty address makes the upload fail; any other text completes it with that address.
      uploads.push({ file_name, done: (url) => (url ? done({ url }) : fail(new Error('No room.'))) });
    }),
}));
vi.mock('@/src/auth/auth-context', () => ({ useAuth: () => ({ user: { id: 'ada' } }) }));
// The blob address carries the file name, so the test can tell whose preview was released.
URL.createObjectURL = ({ name }: File) => `blob:${name}`;
URL.revokeObjectURL = vi.fn();

test('files of a batch go up one after another; what fails or is taken off leaves the others alone', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { result } = renderHook(() => useTaskFiles('o'));
  const shown = () => result.current.files.map(({ name, url, isUploading }) => [name, url, isUploading]);
  // Answers the one upload that is waiting and returns its name. Waiting for a length of exactly
  // one also proves the order: four started together would never match. `splice` empties the list
  // for the next turn.
  const answer = async (url: string) => {
    await vi.waitFor(() => expect(uploads).toHaveLength(1));
    const [{ file_name, done }] = uploads.splice(0) as [(typeof uploads)[0]];
    await act(async () => done(url));
    return file_name;
  };

  const picked = ['a', 'b', 'c', 'd'].map((name) => ({ file: new File([name], name), description: name }));
  act(() => void result.current.attach(picked));
  // All four are listed at once, though only one is going up.
  expect(shown()).toHaveLength(4);
  // Takes off "c" before its turn. That the answers below go a, b, d shows it was never uploaded.
  act(() => result.current.remove(result.current.files[2]!.id));
  expect(await answer('https://x/a')).toBe('a');
  // "b" fails: it leaves the list and its preview is released, while "d" still gets its turn.
  expect(await answer('')).toBe('b');
  expect(URL.revokeObjectURL).toHaveBeenCalledWith('blob:b');
  expect(shown()).toEqual([
    ['a', 'https://x/a', false],
    ['d', '', true],
  ]);
  expect(await answer('https://x/d')).toBe('d');
  expect(shown()).toContainEqual(['d', 'https://x/d', false]);
});

test('a recording that is too large for the cloud is given as it lies here, and never read into the page', async () => {
  const recording = new File([], 'Interview 1.wav');
  // `size` is a getter on the prototype, so it is overlaid on the file itself. That gives
  // 314,572,800 bytes without holding them in memory.
  Object.defineProperty(recording, 'size', { value: 300 * 1024 * 1024 });
  const readAll = vi.spyOn(FileReader.prototype, 'readAsDataURL');
  // Stands in for the desktop, which can tell the path of a picked file. The space in it must come
  // out as %20 in the file address.
  vi.stubGlobal('desktopApi', {
    getPathForFile: () => '/home/mei/Interview 1.wav',
    classifyPaths: async ([path]: string[]) => [{ path, name: 'Interview 1.wav', type: 'file' }],
  });
  const { result } = renderHook(() => useTaskFiles('o'));
  await act(() => result.current.attach([{ file: recording, description: 'To cut' }]));
  expect(result.current.files).toMatchObject([
    { url: 'file:///home/mei/Interview%201.wav', isUploading: false },
  ]);
  vi.unstubAllGlobals();
  // One that lies nowhere here can't be given at all.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await act(() => result.current.attach([{ file: recording, description: 'To cut' }]));
  // Still the one from before: the second attempt added nothing.
  expect(result.current.files).toHaveLength(1);
  expect(readAll).not.toHaveBeenCalled();
});

test('notifications stand by day, and say no more than there is', () => {
  // Months count from 0, so 2 is March. Day 0 would be February 28, and day -1 is February 27.
  const at = (day: number, id: string): ChatNotification => ({
    id,
    type: 'task_complete',
    text: '',
    read: false,
    timestamp: new Date(2026, 2, day, 12).toISOString(),
  });
  // It is five past midnight on March 2. "b", from noon the day before, is only some twelve hours
  // old and yet "Yesterday": calendar days count, not hours. "a" and "c" share a group although
  // "b" stands between them.
  const days = byDay([at(2, 'a'), at(1, 'b'), at(2, 'c'), at(-1, 'd')], new Date(2026, 2, 2, 0, 5));
  expect(days.map(({ day, notifications }) => [day, notifications.map(({ id }) => id).join('')])).toEqual([
    ['Today', 'ac'],
    ['Yesterday', 'b'],
    ['Feb 27', 'd'],
  ]);
  const meta = { stepCount: 1, artifactCount: 0 };
  // One is written in the singular, and a count of 0 gives null instead of "0".
  expect(countsOf({ type: 'task_failed', meta })).toEqual({ steps: '1 step', artifacts: null });
  expect(countsOf({ type: 'waiting', meta })).toEqual({ steps: null, artifacts: null });
  // The limit does not include the dots: five characters pass whole, and six become five plus
  // three dots.
  expect([shorten('12345', 5), shorten('123456', 5)]).toEqual(['12345', '12345...']);
});
