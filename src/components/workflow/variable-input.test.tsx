// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useState } from 'react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CanvasEdge, CanvasNode } from './canvas-records';
import { VariableTextInput } from './variable-input';

/**
 * A bare map of fields without `properties`, as the editor writes it, so the menu lists `amount`
 * itself and writes `$input.body.amount`.
 */
const order = { body: { amount: { type: 'integer', required: true, description: 'In cents' } } };
/**
 * Answers by path alone, whatever the query. The event stands before the webhook on purpose: the
 * menu must still take the webhook, or there would be no “Request Body” to click.
 */
const ANSWERS: Record<string, unknown> = {
  '/projects/p/env': [{ key: 'REGION', isSecret: true }],
  '/workflows/w': {
    id: 'w',
    triggers: [
      { id: 'e', type: 'app_event', configuration: {} },
      { id: 't', type: 'webhook', configuration: { webhook: order } },
    ],
  },
  '/node-types/gmail': { name: 'gmail', output_schema: { id: { type: 'string' } } },
};

// Vitest runs the returned function after each test, which takes the stubbed global away again.
beforeEach(() => {
  const fetch = vi.fn(async ({ path }: { path: string }) => ({ ok: true, status: 200, data: ANSWERS[path] }));
  vi.stubGlobal('quarnApi', { fetch });
  return () => vi.unstubAllGlobals();
});
afterEach(cleanup);

const node = (id: string, label: string) =>
  ({ id, type: 'workflowNode', data: { label, nodeType: 'gmail' } }) as CanvasNode;
/**
 * The later `type` overrides the one from `node`, so the menu leaves this node out and a reference
 * to it is reported as one to a trigger.
 */
const trigger = { ...node('t', 'Webhook'), type: 'triggerNode' } as CanvasNode;
const nodes = [trigger, node('a', 'Send Mail'), node('b', 'Here')];
/**
 * Only “Send Mail” leads to “Here”, so it alone is offered under the node outputs. The check of a
 * text looks at all nodes, whatever their edges.
 */
const edges = [{ id: 'ab', source: 'a', target: 'b' }] as CanvasEdge[];

/**
 * The input is controlled, so the state here is what lets one reference be added behind another.
 */
function Field({ text = 'Hello ', grows = false }) {
  const [value, setValue] = useState(text);
  const sources = { nodes, edges, currentNodeId: 'b', projectId: 'p', workflowId: 'w' };
  return <VariableTextInput aria-label="Text" value={value} onChange={setValue} grows={grows} {...sources} />;
}

test('the menu writes references to inputs, variables and earlier nodes at the end of the text', async () => {
  render(<Field />);
  // A choice closes the menu, so each round opens it again and starts from the groups.
  // `findByRole` waits for what is still being fetched.
  const choose = async (...names: RegExp[]) => {
    await userEvent.click(screen.getByTitle('Insert variable'));
    for (const name of names) await userEvent.click(await screen.findByRole('button', { name }));
  };
  await choose(/env.REGION/);
  await choose(/Request Body/, /body.amount/);
  await choose(/Send Mail/, /output.id/);
  // Whoever goes on typing does so behind them.
  await userEvent.keyboard(' Bye');
  expect(screen.getByRole<HTMLInputElement>('textbox', { name: 'Text' }).value).toBe(
    "Hello {{$env.REGION}}{{$input.body.amount}}{{$node['Send Mail'].output.id}} Bye",
  );
});

test('a text says when it refers to what isn’t there', () => {
  render(<Field text="{{$node['Send Mail'].output.id}} {{$node.Here.output}} {{$input.body.name}}" />);
  expect(screen.queryByRole('alert')).toBeNull();
  cleanup();
  render(<Field text="{{$node['Send Mail'].output}} {{$node['Sent Mail'].output.id}}" />);
  expect(screen.getByRole('alert').textContent).toContain('No node is called “Sent Mail”');
  cleanup();
  render(<Field text="{{$node.Webhook.output.name}}" />);
  expect(screen.getByRole('alert').textContent).toContain('{{$input.body}}');
  cleanup();
  // `sum` is in no schema and passes, as only the part after `$input.` is checked. `Preis` is none
  // of body, query and headers.
  render(<Field text="{{$input.body.sum}} {{$input.Preis}}" />);
  expect(screen.getByRole('alert').textContent).toContain('Write {{$input.body.Preis}}.');
});

test('a line break at the end stays where something can go on below it, and not behind an address', async () => {
  render(<Field text="" grows />);
  const field = screen.getByRole<HTMLTextAreaElement>('textbox', { name: 'Text' });
  await userEvent.click(field);
  await userEvent.paste('anna@example.com\n');
  await userEvent.tab();
  expect(field.value).toBe('anna@example.com');
  await userEvent.type(field, ' owes:{Enter}');
  await userEvent.tab();
  expect(field.value).toBe('anna@example.com owes:\n');
});
