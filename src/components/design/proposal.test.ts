/*
 * Runs the grouping of files, the layout of the flow and the check of screen documents on small
 * made-up data, without drawing anything. The expected positions are written as numbers, so a
 * change to the column width, box height, gap or lane shows up here.
 */
import { expect, test } from 'vitest';
import type { ConversationArtifact } from '@/common/records/conversation';
import { detours, flowLayout, isProposalScreenDoc, mockupOf, proposalOf } from './proposal.pure';

/**
 * The time is part of the id, so two recordings of one path are different rows. The cast stands in
 * for the fields that the grouping doesn't read.
 */
const row = (local_path: string, created_at = '1') =>
  ({ id: `${local_path} ${created_at}`, kind: 'other', local_path, created_at }) as ConversationArtifact;

test('a proposal is told by its folder; of a file that was recorded twice the newer row counts', () => {
  const names = [
    'flow.json',
    'canvas.json',
    'home.html',
    'home.png',
    'home.screen.json',
    'home.txt',
    'a.txt',
  ];
  const rows = names.map((name) => row(`C:\\shop\\proposal\\${name}`));
  const newer = row('C:\\shop\\proposal\\home.html', '2');
  // The page outside the folder and the row with an empty path must drop out. `a.txt` is in the
  // folder, but alone it makes no screen, hence the single one expected.
  const proposal = proposalOf([...rows, newer, row('C:\\shop\\index.html'), row('')]);
  expect(proposal.screens).toHaveLength(1);
  expect(proposal.screens[0]).toMatchObject({
    drawing: newer,
    shot: rows[3],
    doc: rows[4],
    others: [rows[5]],
  });
  expect([mockupOf(proposal, 'home.html'), mockupOf(proposal, 'gone.html')]).toEqual([newer, undefined]);
});

test('what leads on stands further right, also where the flow goes in a circle', () => {
  const nodes = [...'abcdxy'].map((id) => ({ id, label: id }));
  // Takes a way as two letters: `ab` leads from a to b.
  const edge = ([source, target]: string) => ({ source: source!, target: target! });
  const columns = (ways: string, all = nodes) => {
    const places = flowLayout({ nodes: all, edges: ways.split(' ').map(edge) });
    // Dividing by the column width gives the column, so `c3` is c in the fourth one. Sorted,
    // because the places come grouped by column.
    return [...places].map(([id, { x }]) => `${id}${x / 264}`).sort();
  };
  // From "x" and "y" nothing comes from the start, so they follow one by one.
  expect(columns('ab bc bd dc cb xy yx')).toEqual(['a0', 'b1', 'c3', 'd2', 'x4', 'y5']);
  // Each leads to the other, so neither is a start and the first node becomes one.
  expect(columns('ab ba', nodes.slice(0, 2))).toEqual(['a0', 'b1']);
  const three = flowLayout({ nodes: nodes.slice(0, 3), edges: [] });
  expect([...three.values()].map(({ y }) => y)).toEqual([-112, -28, 56]);
  expect(flowLayout({ nodes: [], edges: [] }).size).toBe(0);
});

test('a way that leads back or past a screen runs around the others', () => {
  const nodes = [...'abc'].map((id) => ({ id, label: id }));
  const edges = ['ab', 'bc', 'ca', 'ac', 'ba'].map(([source, target]) => ({
    source: source!,
    target: target!,
  }));
  // All three stand in one row from -28 to 28. The ways back, ca and ba, run below at 28 + 24 = 52
  // and then 76; ac passes b above at -28 - 24 = -52.
  expect(detours({ nodes, edges }, flowLayout({ nodes, edges }))).toEqual([null, null, 52, -52, 76]);
});

test('one wrong field and a document about a screen is not shown', () => {
  // A section without an id and an empty list of notes are both allowed.
  const document = { version: 1, title: 'Home', sections: [{ title: 'Hero', items: ['a'] }], notes: [] };
  expect(isProposalScreenDoc(document)).toBe(true);
  for (const wrong of [{ sections: [{ id: 'x' }] }, { viewport: { width: 1 } }, { notes: [1] }, { title: 1 }])
    expect(isProposalScreenDoc({ ...document, ...wrong })).toBe(false);
});
