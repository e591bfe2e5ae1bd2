// @vitest-environment jsdom
import { renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import { readAs } from '@/common/records/schema';
import { Workflow } from '@/common/records/workflow';
import { useWorkflowSave } from './use-workflow-save';

test('settings of a node and a trigger that somebody else has changed stay', async () => {
  const workflow = (method: string, path: string) => ({
    id: 'w',
    name: 'Report',
    nodes: [
      {
        id: 'n',
        name: 'Ask',
        node_type: 'http',
        position_x: 0,
        position_y: 0,
        parameters: { method, url: '/a' },
      },
    ],
    triggers: [
      { id: 't', workflow_id: 'w', type: 'webhook', configuration: { webhook: { path, method: 'GET' } } },
    ],
  });
  const sent: unknown[] = [];
  window.quarnApi = {
    fetch: async ({ path, body }) => {
      if (body) sent.push(body);
      // Each reading gives what others have stored meanwhile, `POST` and `/new`, while the hook
      // began with `GET` and `/old`.
      return { ok: true, status: 200, data: path === '/workflows/w' ? workflow('POST', '/new') : {} };
    },
  } as Partial<QuarnApi> as QuarnApi;
  const drawn = readAs(Workflow, workflow('GET', '/old'))!;
  const { result } = renderHook(() => useWorkflowSave(drawn));
  result.current.change('n', { parameters: { method: 'GET', url: '/b' } });
  // Only the method differs from what was drawn, so `PUT` is saved and the path gives way to
  // `/new`. The joining has to reach inside `webhook`, or the old path would come back with it.
  result.current.change('t', { parameters: { webhook: { path: '/old', method: 'PUT' } } });
  expect(await result.current.flush()).toBe(true);
  expect(sent).toEqual([
    { parameters: { method: 'POST', url: '/b' } },
    { configuration: { webhook: { path: '/new', method: 'PUT' } } },
  ]);
});

test('a message whose save broke off after it had arrived is there once, beside those of others', async () => {
  const message = (content: string) => ({ role: 'user', content });
  const node = { id: 'n', name: 'Ask', node_type: 'ai_core', position_x: 0, position_y: 0 };
  let messages = [message('Hello')];
  const workflow = () => ({ id: 'w', name: 'Report', nodes: [{ ...node, parameters: { messages } }] });
  let breaks = true;
  window.quarnApi = {
    fetch: async ({ body }) => {
      if (!body) return { ok: true, status: 200, data: workflow() };
      // The messages are stored before the answer is chosen, so with `breaks` set the write has
      // arrived although the caller sees a 502.
      messages = (body as { parameters: { messages: typeof messages } }).parameters.messages;
      return breaks ? { ok: false, status: 502, data: {} } : { ok: true, status: 200, data: {} };
    },
  } as Partial<QuarnApi> as QuarnApi;
  const drawn = readAs(Workflow, workflow())!;
  const { result } = renderHook(() => useWorkflowSave(drawn));
  messages = [message('Good evening')];
  // Against the base of `Hello`, this adds `How`. Joined with what is stored now, `Good evening`
  // and `How` are sent.
  result.current.change('n', { parameters: { messages: [message('Hello'), message('How')] } });
  expect(await result.current.flush()).toBe(false);
  breaks = false;
  // What is stored equals what was last sent, so `joined` takes `Hello` and `How` as the new base.
  // The longer text then counts as a change of `How`; against the old base it would be one more
  // message beside it.
  result.current.change('n', { parameters: { messages: [message('Hello'), message('How are you?')] } });
  expect(await result.current.flush()).toBe(true);
  expect(messages).toEqual([message('Good evening'), message('How are you?')]);
});

test('a name that was typed without a connection is saved once there is one', async () => {
  let isAway = true;
  let name = 'Report';
  window.quarnApi = {
    fetch: async ({ path, body }) => {
      if (isAway) return { ok: false, status: 502, data: {} };
      // A new name goes straight to the workflow's own record. Nothing is read first, because only
      // settings are joined with what is stored.
      expect(path).toBe('/workflows/w');
      name = (body as { name: string }).name;
      return { ok: true, status: 200, data: {} };
    },
  } as Partial<QuarnApi> as QuarnApi;
  const { result } = renderHook(() => useWorkflowSave(readAs(Workflow, { id: 'w', name })!));
  result.current.rename('Orders');
  expect(await result.current.flush()).toBe(false);
  isAway = false;
  // Nothing is typed again, so the saver must have kept the failed name. The array is evaluated
  // from left to right, so `name` is looked at only after the flush has ended.
  expect([await result.current.flush(), name]).toEqual([true, 'Orders']);
});
