/*
 * Takes each artifact through the whole chain: kind and address give the viewer, the viewer and
 * kind give the place, and both give the label and whether it can be reached.
 */
import { expect, it } from 'vitest';
import {
  artifactBrimletOpenLabel,
  artifactOpensIn,
  artifactViewer,
  hasBrimletArtifactDestination,
} from './open-rules.pure';

/**
 * A host that can open nothing itself but knows the source, so what still passes is what a viewer
 * renders alone.
 */
const NONE = { tab: false, page: false, artifactSet: false, source: true };

it('knows where an artifact is shown', () => {
  // The last column says whether the bare host suffices. "constructor" guards against inherited
  // names, and "/my.project/Makefile" against a dot in a folder.
  const rows: [kind: string | null, address: string | null, viewer: string, label: string, alone: boolean][] =
    [
      [' Screenshot ', null, 'image', 'Preview in Brimlet', true],
      ['foo', '/work/report.PDF?x=1#p2', 'pdf', 'Preview in Brimlet', true],
      ['web_app', 'https://a.example/shop', 'link', 'Open the app in Brimlet', false],
      [null, 'notes', 'file', 'Open in Files', false],
      ['html', '/a/index.html', 'page', 'Open preview in Brimlet', false],
      ['link', 'https://a.example', 'link', 'Preview in Brimlet', false],
      ['deployment', 'out/index.html', 'page', 'Open the app in Brimlet', false],
      ['constructor', '/my.project/Makefile', 'file', 'Open in Files', false],
    ];
  for (const [kind, address, viewer, label, alone] of rows) {
    const found = artifactViewer(kind, address);
    const place = artifactOpensIn(kind, found);
    // The kind stands in both arrays so that a failure shows which row it belongs to.
    expect([kind, found, artifactBrimletOpenLabel(place, found)]).toEqual([kind, viewer, label]);
    expect([kind, hasBrimletArtifactDestination(place, found, NONE)]).toEqual([kind, alone]);
  }
  const page = artifactOpensIn('html', 'page');
  expect(hasBrimletArtifactDestination(page, 'page', { ...NONE, page: true })).toBe(true);
  // Being able to show pages isn't enough once the source is missing.
  expect(hasBrimletArtifactDestination(page, 'page', { ...NONE, page: true, source: false })).toBe(false);
});
