// @vitest-environment jsdom
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, it } from 'vitest';
import { AttachmentPreviews } from '@/src/components/files/attachment-previews';
import { MessageAttachments } from './message-attachments';

afterEach(cleanup);

it('shows a photo that no browser draws as a file, before it is sent and after', async () => {
  // Stands in for the desktop bridge that reads local files, so the sent message gets a picture to
  // draw at all.
  Object.assign(window, { desktopApi: { collabReadFileAsDataUrl: async () => 'data:image/heic,a' } });
  const unsent = [{ id: 'a', name: 'table.heic', previewUrl: 'blob:a' }];
  const { container, unmount } = render(<AttachmentPreviews items={unsent} />);
  // jsdom doesn't decode pictures, so the failure is fired by hand.
  fireEvent.error(container.querySelector('img')!);
  await screen.findByText('table.heic');
  // Without this the name from the first half would still be on the page and satisfy the last
  // lookup.
  unmount();
  render(<MessageAttachments mentions={[{ type: 'file', label: 'table.heic', value: '/table.heic' }]} />);
  fireEvent.error(await screen.findByRole('img'));
  await screen.findByText('table.heic');
});
