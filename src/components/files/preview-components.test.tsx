// @vitest-environment jsdom
import { act, cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { refreshLocalMedia } from '@/src/components/common/local-media';
import { ArtifactContent } from './artifact-content';
import { ArtifactCarousel } from './artifact-preview-grid';
import { ChangedFilesList } from './changed-files-list';
import { ImagePreview } from './document-previews';
import { LocalThumbnail } from './local-thumbnail';
import { SpreadsheetPreview } from './office-previews';
import { useFreshMedia } from './use-fresh-media';

afterEach(cleanup);
/**
 * The names of all buttons on the screen, in page order. Comparing the whole list also proves
 * which buttons are absent.
 */
const named = () =>
  screen.queryAllByRole('button').map((button) => button.getAttribute('aria-label') ?? button.textContent);

it('leafs through a row as far as it goes', async () => {
  const scrollTo = vi.fn();
  Object.assign(Element.prototype, { scrollTo });
  // Nothing has a width here: the row counts as too long for its place.
  render(<ArtifactCarousel items={['a', 'b']} showIndicators={false} />);
  expect(named()).toEqual(['Next']);
  await userEvent.click(screen.getByRole('button'));
  // With two items, one step leads from the first to the last, so "Next" goes as "Previous" comes.
  expect(named()).toEqual(['Previous']);
  expect(scrollTo.mock.calls).toEqual([[{ left: 268, behavior: 'smooth' }]]);
  // The first row has to go, or its buttons would be counted among those of the second.
  cleanup();
  render(<ArtifactCarousel items={Array.from({ length: 11 }, (_, index) => index)} />);
  screen.getByText('1 / 11');
  expect(named()).toEqual(['Next']);
});

it('lists eight changed files, and the rest when asked', async () => {
  // Nine is one more than the list shows at first, the smallest number that brings up the button.
  const files = Array.from({ length: 9 }, (_, index) => ({
    path: `${index}.ts`,
    status: 'odd',
    additions: 1,
  }));
  render(<ChangedFilesList files={files} />);
  expect(screen.getAllByRole('listitem')).toHaveLength(8);
  await userEvent.click(screen.getByRole('button', { name: '+1 more files' }));
  expect(screen.getAllByRole('listitem')).toHaveLength(9);
  screen.getByRole('button', { name: 'Show less' });
});

it('shows a file anew once it was written anew', async () => {
  let text = 'Week\n18';
  // Reads `text` at each call, so assigning to it acts like writing the file on disk. The preview
  // can't know until it is told.
  const collabReadFileAsDataUrl = async () => `data:;base64,${btoa(text)}`;
  Object.assign(window, { desktopApi: { collabReadFileAsDataUrl } });
  render(<SpreadsheetPreview brief artifact={{ name: 'a.csv', url: 'file:///a.csv' }} />);
  await screen.findByText('18');
  text = 'Week\n19';
  refreshLocalMedia('/b.csv');
  // act lets React finish the updates that the refresh sets off.
  act(() => refreshLocalMedia('/a.csv'));
  await screen.findByText('19');
  // All of its folder was put back.
  text = 'Week\n18';
  // The first table is still on the screen with 19, so the 18 found next can only come from this
  // one.
  render(<SpreadsheetPreview brief artifact={{ name: 'b.csv', url: 'file:///shop/lists/b.csv' }} />);
  await screen.findByText('18');
  text = 'Week\n17';
  // The folder named lies two levels above the file: a refresh has to reach everything beneath it,
  // not just direct children.
  act(() => refreshLocalMedia('/shop'));
  await screen.findByText('17');
});

it('reads what its name says nothing about, where it is a text', async () => {
  const show = (name: string, text: string) =>
    render(<ArtifactContent asked artifact={{ name, url: `data:;base64,${btoa(text)}` }} />);
  show('days.ics', 'SUMMARY:Repair day');
  await screen.findByText(/Repair day/);
  // readPreviewText refuses both of these texts with the same message: the first holds a NUL
  // character, the second begins with `{\rtf`.
  show('letters.odt', 'PK\0\0');
  show('letter.rtf', String.raw`{\rtf1\ansi Dear Ada}`);
  // All three previews are still on the screen. Exactly two messages means that the calendar file
  // isn't refused along with them.
  await vi.waitFor(() => expect(screen.getAllByText(/can’t show this kind of file/)).toHaveLength(2));
});

it('shows a picture everywhere as it is now, once it comes into view again', async () => {
  let address = 'data:,red';
  Object.assign(window, { desktopApi: { collabReadFileAsDataUrl: async () => address } });
  const shown = () => screen.queryAllByRole('img').map((picture) => picture.getAttribute('src'));
  render(<ImagePreview artifact={{ name: 'a.png', url: 'file:///a.png' }} />);
  await vi.waitFor(() => expect(shown()).toEqual(['data:,red']));
  address = 'data:,blue';
  render(<LocalThumbnail path="/a.png" alt="a.png" />);
  // Nobody called for a refresh: showing the same path a second time is enough to bring the first
  // picture up to date too.
  await vi.waitFor(() => expect(shown()).toEqual(['data:,blue', 'data:,blue']));

  // One that is still being written takes its place once it can be read.
  address = '';
  render(<LocalThumbnail path="/b.png" fallback="b.png" />);
  await screen.findByText('b.png');
  address = 'data:,green';
  act(() => refreshLocalMedia('/b.png'));
  await vi.waitFor(() => expect(screen.queryByText('b.png')).toBeNull());
});

/**
 * Kept outside the component so that each render passes the same array. Its path is relative and
 * meets the thumbnail's full path only once joined to "/work".
 */
const MADE = [{ id: 'c', local_path: 'shots/c.png' }];
function Thread({ workers }: { workers: string }) {
  useFreshMedia(MADE, false, workers, '/work');
  return <LocalThumbnail path="/work/shots/c.png" alt="c.png" />;
}

it('shows a picture whole once the step that wrote it is done, also one named by its place in the project', async () => {
  let address = 'data:,half';
  const collabReadFileAsDataUrl = vi.fn(async () => address);
  Object.assign(window, { desktopApi: { collabReadFileAsDataUrl } });
  const shown = () => screen.queryByRole('img')?.getAttribute('src');
  const { rerender } = render(<Thread workers="step" />);
  await vi.waitFor(() => expect(shown()).toBe('data:,half'));
  // One read while the step is at work, so the half picture stays until something asks again.
  expect(collabReadFileAsDataUrl).toHaveBeenCalledOnce();
  address = 'data:,whole';
  // Rerendering keeps the component mounted, so the hook sees `workers` go from "step" to empty,
  // which is what has to bring the new read.
  rerender(<Thread workers="" />);
  await vi.waitFor(() => expect(shown()).toBe('data:,whole'));
});
