// @vitest-environment jsdom
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import type { QuarnApi } from '@/common/channels/window-api';
import type { CanvasNode } from './canvas-records';
import { MissingModel } from './missing-model';

// Unmounts the tree of one row, so that its warning can't be counted in the next.
afterEach(cleanup);

/**
 * Each type is named like its category, so a node of type “ai” is found in the category “ai”.
 */
const TYPES = ['ai', 'data'].map((category) => ({
  id: category,
  name: category,
  display_name: '',
  category,
}));
const node = (nodeType: string) =>
  ({ id: nodeType, position: { x: 0, y: 0 }, data: { label: 'Write', nodeType } }) as CanvasNode;

// Each row gives the node's type, the answer about models and the number of warnings expected.
test.each([
  ['ai', { models: [{ value: 'm', label: 'M' }], diagnostic: null }, 0],
  ['ai', { models: null, diagnostic: null }, 1],
  ['data', { models: null, diagnostic: null }, 0],
])('a node of the kind “%s” that is offered %j is warned of %i times', async (kind, offer, times) => {
  const asked: string[] = [];
  window.quarnApi = {
    fetch: async ({ path }) => {
      asked.push(path);
      return { ok: true, status: 200, data: path.includes('/local-agents/') ? offer : TYPES };
    },
  } as Partial<QuarnApi> as QuarnApi;
  render(<MissingModel nodes={[node(kind)]} />);
  // Waits for the requests first: a count of 0 would otherwise hold before anything was answered.
  await expect.poll(() => asked).toHaveLength(offer.models ? 1 : 2);
  await expect.poll(() => screen.queryAllByText(/“Write” can’t work yet/)).toHaveLength(times);
});
