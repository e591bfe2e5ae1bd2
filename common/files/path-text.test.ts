/*
 * Checks the path helpers on plain text, with slashes, backslashes, drive letters and network
 * shares. No file has to exist for it.
 */
import { expect, it } from 'vitest';
import {
  fileAddressOf,
  fileNameOf,
  joinPath,
  linkedPath,
  localArtifactPath,
  parentPathOf,
  pathOfFileAddress,
} from './path-text.pure';

it('finds what an agent named, written either way', () => {
  // The leading "./" goes, but "../" stays as written, since this function resolves nothing. The
  // dot of ".env" stays too, because no slash follows it.
  const places: [address: string | null, folder: string | null, path: string | null][] = [
    ['./out/a.png', '/Users/me/app/', '/Users/me/app/out/a.png'],
    ['out\\a.png', 'C:\\proj', 'C:\\proj\\out\\a.png'],
    ['../a.png', '/a/b', '/a/b/../a.png'],
    ['a.png', null, null],
    ['  /x/a.png ', null, '/x/a.png'],
    ['\\\\share\\a.png', '/b', '\\\\share\\a.png'],
    ['.env', '/b', '/b/.env'],
    ['  ', '/b', null],
  ];
  expect(places.map(([address, folder]) => localArtifactPath(address, folder))).toEqual(
    places.map(([, , path]) => path),
  );
});

it('puts a path together with one separator', () => {
  // A backslash is used only if the folder has backslashes and no slash. An empty name still
  // leaves the separator at the end.
  const paths = [
    ['/a/', '/b/c', '/a/b/c'],
    ['/', 'b', '/b'],
    ['/a', '', '/a/'],
    ['C:\\a\\', 'b', 'C:\\a\\b'],
  ] as const;
  for (const [folder, name, path] of paths) expect(joinPath(folder, name)).toBe(path);
});

it('takes a path apart', () => {
  // Parents come back with slashes even for backslash paths, and a share keeps its two leading
  // ones.
  expect(
    ['/x/y/a.txt', 'a.txt', 'x\\y\\b', '/x/y/', '\\\\share\\docs\\a'].map((path) => [
      fileNameOf(path),
      parentPathOf(path),
    ]),
  ).toEqual([
    ['a.txt', '/x/y'],
    ['a.txt', ''],
    ['b', 'x/y'],
    ['y', '/x'],
    ['a', '//share/docs'],
  ]);
});

it('reads a path back out of its address', () => {
  // A space, percent sign, hash and question mark would each change or cut the address if they
  // weren't encoded.
  for (const path of ['/a b/100%#?.png', 'C:/proj/a.md']) {
    expect(pathOfFileAddress(new URL(fileAddressOf(path)).href)).toBe(path);
  }
  // "%.p" can't be decoded, so the text is kept as it stands.
  expect(['file:///100%.png', 'https://a.example/x'].map(pathOfFileAddress)).toEqual(['/100%.png', null]);
});

it('follows a link from the document that it stands in', () => {
  // Here ".." is resolved: from "docs/a.md" it removes "docs", leaving "img/a.png".
  const links = [
    ['chart.png', '/a/out/report.md', '/a/out/chart.png'],
    ['./../b c.md', '/a/out/report.md', '/a/b c.md'],
    ['../img/a.png', 'docs/a.md', 'img/a.png'],
    ['a.png', 'README.md', 'a.png'],
    ['a.png', 'C:\\proj\\a.md', 'C:/proj/a.png'],
    ['a.png', '\\\\share\\docs\\a.md', '//share/docs/a.png'],
    ['/x/a.png', '/a/b.md', '/x/a.png'],
  ] as const;
  expect(links.map(([link, document]) => linkedPath(link, document))).toEqual(
    links.map(([, , path]) => path),
  );
});
