// @vitest-environment jsdom
import { render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { expect, test } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import { ProductsTab } from './products';

test('a product that was stored without its variant isn’t written over by the next new one', async () => {
  const sent: string[] = [];
  window.quarnApi = {
    fetch: async ({ method, path }) => {
      // Requests without a method are reads and aren't recorded, so sent lists just the writes.
      if (!method) return { ok: true, status: 200, data: path.endsWith('products') ? [] : null };
      sent.push(`${method} ${path}`);
      // Refuses the variant after its product was accepted, which leaves the product half saved.
      if (path.endsWith('variants'))
        return { ok: false, status: 400, error: { code: 'bad_request', message: 'No.' } };
      return { ok: true, status: 201, data: { id: 'p1' } };
    },
  } as Partial<QuarnApi> as QuarnApi;
  render(<ProductsTab projectId="p" />);
  // findByRole waits for the button, so a press can follow directly on an opening dialog or a
  // loading list.
  const press = async (name: string) => userEvent.click(await screen.findByRole('button', { name }));
  await press('Add product');
  await userEvent.type(screen.getByLabelText('Name *'), 'Teapot');
  await press('Add variant');
  await userEvent.type(screen.getByLabelText('Variant name'), 'Large');
  await userEvent.type(screen.getByLabelText('Options'), 'size=L');
  await press('Add product');
  await screen.findByText(/^The product is saved, but not its variant/);
  // Leaves the dialog while its draft already holds the id p1, the state that the next opening
  // must not take over.
  await userEvent.keyboard('{Escape}');
  await press('Add product');
  await userEvent.type(screen.getByLabelText('Name *'), 'Saucer');
  await press('Add product');
  await expect.poll(() => screen.queryByRole('dialog')).toBeNull();
  // The third request creates a product again instead of changing p1. Saucer has no variant, so
  // nothing follows it.
  expect(sent).toEqual([
    'POST /projects/p/products',
    'POST /projects/p/products/p1/variants',
    'POST /projects/p/products',
  ]);
});
