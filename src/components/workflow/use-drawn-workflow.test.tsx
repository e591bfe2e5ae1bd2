// @vitest-environment jsdom
import { act, renderHook, waitFor } from '@testing-library/react';
import { ReactFlowProvider } from '@xyflow/react';
import { expect, test, vi } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import { readAs } from '@/common/records/schema';
import { type NodeType, Workflow } from '@/common/records/workflow';
import { renewReads } from '@/src/quarn-client/reads';
import { answered, missingSettings } from './event-settings.pure';
import { useDrawnWorkflow } from './use-drawn-workflow';
import { useHeld } from './use-held';

const scheduled = (id: string, cron: string) => ({
  id,
  workflow_id: 'w',
  type: 'schedule',
  configuration: { schedule: { cron } },
});

test('reading triggers anew shows what others changed, below what was just changed here', async () => {
  // The fake service answers from this same array, so altering it later in the test stands for a
  // change made elsewhere. The clones keep the hook from holding the very objects that are
  // altered.
  const triggers = [scheduled('t', '0 9 * * *'), scheduled('v', '0 7 * * *')];
  const stored = () => ({ id: 'w', name: 'Report', nodes: [], triggers });
  window.quarnApi = {
    fetch: async () => ({ ok: true, status: 200, data: structuredClone(stored()) }),
  } as Partial<QuarnApi> as QuarnApi;
  const drawn = readAs(Workflow, structuredClone(stored()))!;
  const { result } = renderHook(() => useDrawnWorkflow(drawn), { wrapper: ReactFlowProvider });
  const configuration = { schedule: { cron: '*/15 * * * *' } };
  act(() => result.current.change('t', { parameters: configuration }));
  triggers[1] = scheduled('v', '0 8 * * *');
  triggers.push(scheduled('u', '0 0 * * *'));
  await act(() => result.current.readTriggers());
  expect(result.current.nodes.map(({ id, data }) => [id, data.triggerData?.configuration])).toEqual([
    ['t', configuration],
    ['v', triggers[1]!.configuration],
    ['u', triggers[2]!.configuration],
  ]);
});

test('what others draw shows at once, and takes nothing from what is set up here', async () => {
  const node = (id: string, url: string, position_x = 0) => ({
    id,
    name: id,
    node_type: 'http',
    position_x,
    position_y: 0,
    parameters: { url, method: 'GET' },
  });
  const link = {
    id: 'l',
    source_node_id: 'a',
    target_node_id: 'b',
    source_output: 'main',
    target_input: 'main',
  };
  let stored = { id: 'w', name: 'Report', nodes: [node('a', '/a'), node('b', '/b')], connections: [link] };
  const sent: unknown[] = [];
  window.quarnApi = {
    fetch: async ({ body }) => {
      // Only writes carry a body, so `sent` holds what was saved and none of the readings.
      if (body) sent.push(body);
      return { ok: true, status: 200, data: body ? {} : structuredClone(stored) };
    },
  } as Partial<QuarnApi> as QuarnApi;
  const drawn = readAs(Workflow, structuredClone(stored))!;
  const { result } = renderHook(() => useDrawnWorkflow(drawn), { wrapper: ReactFlowProvider });
  const shown = () =>
    result.current.nodes.map(({ id, position, data }) => [id, position.x, data.parameters?.url]);
  // Being selected is what counts as being set up here: `takeOver` then leaves the settings that
  // `a` began with, url `/a` and method `GET`, as the base for joining.
  act(() => result.current.select('a'));
  // The later `parameters` replace those from `node`, so the others have changed the method alone,
  // from `GET` to `POST`, and the url is still `/a`.
  const others = { ...node('a', '/theirs'), parameters: { url: '/a', method: 'POST' } };
  stored = {
    id: 'w',
    name: 'News',
    nodes: [others, node('b', '/theirs', 9), node('c', '/c')],
    connections: [],
  };
  // Nothing is unsaved at this point. Otherwise the effect would pass over what was read, because
  // its moment would no longer be the settled one.
  await act(async () => renewReads({ kind: 'workflows' }));
  await waitFor(() =>
    expect(shown()).toEqual([
      ['a', 0, '/a'],
      ['b', 9, '/theirs'],
      ['c', 0, '/c'],
    ]),
  );
  expect(result.current.edges).toEqual([]);
  expect(result.current.latest.name).toBe('News');
  act(() => result.current.change('a', { parameters: { url: '/mine', method: 'GET' } }));
  await act(() => result.current.saving.flush());
  // Here only the url differs from the base, `/a` to `/mine`. It is laid over what is stored now,
  // so the `POST` of the others survives although this side passed `GET`.
  expect(sent).toEqual([{ parameters: { url: '/mine', method: 'POST' } }]);

  // Once it is left, it shows what others made of it meanwhile.
  const renamed = { ...others, name: 'Ask them', parameters: { url: '/mine', method: 'POST' } };
  // Moving `b` from 9 to 10 gives the test something to wait for: once 10 shows, the new reading
  // has arrived, and the old label of `a` proves that it was held back.
  stored = { ...stored, nodes: [renamed, node('b', '/theirs', 10)] };
  await act(async () => renewReads({ kind: 'workflows' }));
  await waitFor(() => expect(shown()[1]).toEqual(['b', 10, '/theirs']));
  expect(result.current.nodes[0]!.data.label).toBe('a');
  // Selecting `b` leaves `a`. The effect that depends on the open ids then goes through the last
  // reading again, so no further fetch is needed for the new name to show.
  act(() => result.current.select('b'));
  await waitFor(() =>
    expect(result.current.nodes[0]!.data).toMatchObject({
      label: 'Ask them',
      parameters: renamed.parameters,
    }),
  );

  // A 404 is kept as a reading without data, which means gone, while a 500 yields null and says
  // nothing about the workflow.
  for (const status of [500, 404]) {
    const fetch = vi.fn(async () => ({ ok: false, status, error: { code: 'internal', message: 'No' } }));
    window.quarnApi = { fetch } as Partial<QuarnApi> as QuarnApi;
    await act(async () => renewReads({ kind: 'workflows' }));
    // `isGone` is false before the fetch as well, so for the 500 the count of calls is needed to
    // show that a reading was tried at all.
    await waitFor(() =>
      expect([fetch.mock.calls.length > 0, result.current.isGone]).toEqual([true, status === 404]),
    );
  }
});

test('every trigger starts the first step, whichever of them is chosen; the next follows the chosen one', async () => {
  const triggers = [scheduled('t', '0 9 * * *'), scheduled('u', '0 7 * * *')];
  const drawn = readAs(Workflow, { id: 'w', name: 'Report', nodes: [], triggers })!;
  window.quarnApi = {
    fetch: async () => ({ ok: true, status: 200, data: drawn }),
  } as Partial<QuarnApi> as QuarnApi;
  const { result } = renderHook(() => useDrawnWorkflow(drawn), { wrapper: ReactFlowProvider });
  const type = { name: 'mapping', display_name: 'Mapping' } as NodeType;
  const ends: unknown[] = [];
  // In the first round there are only triggers, so `t` and `u` both lead to the new step. In the
  // second a step exists, and only the node passed as `after`, which is `t`, gets a connection.
  for (let count = 0; count < 2; count++) {
    const before = result.current.edges.length;
    await act(async () => void (await result.current.add(type, result.current.nodes[0])));
    ends.push(result.current.edges.slice(before).map(({ source }) => source));
  }
  expect(ends).toEqual([['t', 'u'], ['t']]);
});

test('a connection follows the rule that it belongs to, and goes with it', () => {
  const node = (id: string, node_type: string, parameters = {}) => ({ id, name: id, node_type, parameters });
  const rules = (...outputs: string[]) => ({ rules: outputs.map((output) => ({ output })) });
  const link = { id: 'l', source_node_id: 's', target_node_id: 'a', source_output: 'big' };
  const nodes = [node('s', 'switch', rules('big', 'small')), node('a', 'mapping')];
  const drawn = readAs(Workflow, { id: 'w', name: 'Report', nodes, connections: [link] })!;
  window.quarnApi = {
    fetch: async () => ({ ok: true, status: 200, data: drawn }),
  } as Partial<QuarnApi> as QuarnApi;
  const { result } = renderHook(() => useDrawnWorkflow(drawn), { wrapper: ReactFlowProvider });
  const ways = () => result.current.edges.map(({ sourceHandle }) => sourceHandle);
  // `big` is missing from the new outputs and `large` has taken its place, so the connection is
  // deleted and drawn again from `large` to the same target.
  act(() => result.current.change('s', { parameters: rules('large', 'small') }));
  expect(ways()).toEqual(['large']);
  // Now `large` is gone and no other output replaces it, so its connection isn't drawn again.
  act(() => result.current.change('s', { parameters: rules('small') }));
  expect(ways()).toEqual([]);
});

test('what was changed here gives way to what others change, also back to what it was', () => {
  const { result, rerender } = renderHook(useHeld<string>, { initialProps: 'INACTIVE' });
  act(() => result.current[1]('ACTIVE'));
  const shown = [result.current[0]];
  // The stored value goes from INACTIVE to ACTIVE and back. The first step drops the value held
  // against INACTIVE; if it were kept, it would match again on the way back and show ACTIVE.
  for (const stored of ['ACTIVE', 'INACTIVE']) {
    rerender(stored);
    shown.push(result.current[0]);
  }
  expect(shown).toEqual(['ACTIVE', 'ACTIVE', 'INACTIVE']);
});

test('a box that nobody ticked is an answer, an empty line is none', () => {
  const properties = {
    with_body: { type: 'boolean', nullable: false },
    label: { type: 'string', nullable: false },
    archived: { type: 'boolean' },
  };
  const event = { name: 'Mail', config: { properties, required: [] } } as never;
  // `archived` stays out because it isn't marked `nullable: false`, and `label` because no text
  // was given. `required` is empty, so it is that mark which makes `label` count as missing below.
  expect(answered(event, {})).toEqual({ with_body: false });
  expect(answered(event, { with_body: true })).toEqual({ with_body: true });
  expect(Object.keys(missingSettings(event, answered(event, {})))).toEqual(['label']);
});
