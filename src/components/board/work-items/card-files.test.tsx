// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import { CardFiles } from './card-files';

test('a file that is chosen stands on the card', async () => {
  // Plays the store: a POST adds a row, and each answer holds a copy of all rows, so the reading
  // after the upload finds the file.
  const rows: object[] = [];
  const fetch = async ({ method, body }: { method?: string; body?: { fileName: string } }) => {
    if (method === 'POST')
      rows.push({ id: 'f', ...body, storagePath: `/files/${body?.fileName}`, sizeBytes: 2 });
    return { ok: true, status: 200, data: [...rows] };
  };
  // Set before rendering, because the component reads its list as soon as it mounts.
  Object.assign(window, { quarnApi: { fetch } });
  render(<CardFiles projectId="p" cardId="w" />);
  await userEvent.upload(screen.getByLabelText('Files to attach'), new File(['hi'], 'menu.txt'));
  await screen.findByRole('button', { name: /menu\.txt/ });
  // Proves that only the base64 part is sent, without the data URL's prefix.
  expect(rows).toMatchObject([{ fileName: 'menu.txt', dataBase64: btoa('hi') }]);
});
