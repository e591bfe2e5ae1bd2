// @vitest-environment jsdom
import { cleanup, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, test } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import { TriggerPanel } from './trigger-panels';

afterEach(cleanup);

// Follows one schema edit through closing, reopening and saving, and then checks that the kept
// draft no longer covers what is stored.
test('the fields of a call wait for their saving while the panel is closed', async () => {
  const trigger = { id: 't', workflow_id: 'w', type: 'webhook', configuration: { webhook: { path: '/a' } } };
  // One object plays the store: a PUT merges its body into it, and each call answers with a list
  // holding it. The clone keeps the panel from sharing that object, so a change to the store shows
  // only after a new read.
  window.quarnApi = {
    fetch: async ({ method, body }) => {
      if (method === 'PUT') Object.assign(trigger, body);
      return { ok: true, status: 200, data: [structuredClone(trigger)] };
    },
  } as Partial<QuarnApi> as QuarnApi;
  // Unmounting first makes each call a closing and a reopening, so component state is gone and
  // typed fields can return only from the draft. The queries are confined to the body section,
  // because the query section has an "Add Field" button of its own.
  const open = async () => {
    cleanup();
    render(
      <TriggerPanel
        projectId="p"
        workflowId="w"
        status="ACTIVE"
        onActivate={async () => {}}
        onChanged={() => {}}
      />,
    );
    return within(await screen.findByRole('region', { name: 'Request Body Schema' }));
  };
  // Looked up at each use, since reopening the panel replaces the button.
  const save = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Save Schema' });

  await userEvent.click((await open()).getByRole('button', { name: 'Add Field' }));
  await (await open()).findByDisplayValue('field_1');
  await userEvent.click(save());
  // Polled because the click doesn't wait for the save to finish. The path must still be there, as
  // saving a schema may not drop the rest of the webhook.
  await expect.poll(() => trigger.configuration.webhook).toMatchObject({ path: '/a', body: { field_1: {} } });

  // From here on, what is stored is what shows.
  trigger.configuration = { webhook: { path: '/b' } };
  // The new configuration has no body, so a leftover draft would show here as "field_1".
  await (await open()).findByText(/^No fields defined/);
  expect(save().disabled).toBe(true);
});
