/*
 * Checks how files become previews, how a task's records are told apart and merged, and how a file
 * is opened on its computer. The tests call the real helpers and replace only their surroundings:
 * the storage action is mocked for the whole file, and a stubbed window holds a small desktop
 * bridge. A test that needs a computer calls desktop first, because the helpers reach its files
 * through that window. Its files live in a plain object, so a path left out of it acts as a file
 * that is gone.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { TaskArtifact } from '@/common/records/ai-agent-task';
import {
  deduplicateArtifacts,
  getLocationPath,
  getStatusInfo,
  getSubtitle,
  openLocalArtifact,
} from './local-artifacts';
import { filesOfTask } from './merge-artifacts.pure';
import { buildPreviewArtifact, isPreviewableArtifact } from './preview-builders';
import { mediaAddress, readPreviewText } from './preview-content';

// Vitest lifts this call above the imports, so the helpers under test already get the mock when
// they load. An address outside own.example gives null until asked is true, and the picture test
// relies on that null coming through.
vi.mock('@/src/actions/storage', () => ({
  readStoredFile: async (url: string, _: number, { asked }: { asked: boolean }) =>
    asked || url.startsWith('https://own.example/') ? { base64: '', whole: true } : null,
}));
// Takes the stubbed window away again, so that one test's files can't answer for the next.
afterEach(() => vi.unstubAllGlobals());

/** A computer with these files. */
function desktop(files: Record<string, string>, more: object = {}) {
  // The limit counts bytes, not letters, and leaving it out returns the whole file, since subarray
  // then runs to the end.
  const collabReadFileAsDataUrl = async (path: string, most?: number) => {
    if (!Object.hasOwn(files, path)) throw new Error(`There is no file ${path} on this computer any more.`);
    return `data:;base64,${Buffer.from(files[path]!).subarray(0, most).toString('base64')}`;
  };
  // The extra members are spread last, so a test can also replace collabReadFileAsDataUrl itself.
  // A second call puts a whole new window in place of the first.
  vi.stubGlobal('window', { desktopApi: { collabReadFileAsDataUrl, ...more } });
}

const textOf = (url: string | undefined) => Buffer.from(url!.split(',')[1]!, 'base64').toString();

it('writes into a page what lies beside it, and nothing else', async () => {
  // Each line is compared with the line at the same place in the expected list. Together they
  // cover a path that steps back, a script with a body of its own, a missing picture, a web
  // address, a data-src, an escaped name with a query, and paths that begin at the root.
  const page = [
    '<link rel="stylesheet" href="css/../site.css">',
    '<script defer src="app.js" type="module"></script><script src="app.js">own()</script>',
    '<img alt="a" src="a.png"><img src="gone.png"><img src="https://a.example/x.png"><img src="/root.png">',
    '<img data-src="a.png" src="my%20b.png?v=2">',
    '<img src="/a.png"><img src="/../own.png"><img src="//a.png">',
  ];
  // The file /own.png does exist, above the page's folder. That "/../own.png" still stays as
  // written shows that a reference can't climb out of /p, and not merely that nothing was found.
  // The "$&" in the stylesheet would turn into the matched tag if the contents were used as a
  // plain replacement string.
  desktop({
    '/own.png': 'z',
    '/p/index.html': page.join('\n'),
    '/p/site.css': 'a{}</style>$&',
    '/p/app.js': 'run()',
    '/p/a.png': 'x',
    '/p/my b.png': 'y',
  });
  const built = await buildPreviewArtifact({ id: '1', kind: 'html', local_path: '/p/index.html' });
  expect(textOf(built?.url).split('\n')).toEqual([
    '<style>a{}<\\/style>$&</style>',
    '<script type="module">run()</script><script src="app.js">own()</script>',
    '<img alt="a" src="data:;base64,eA=="><img src="gone.png"><img src="https://a.example/x.png"><img src="/root.png">',
    '<img data-src="a.png" src="data:;base64,eQ==">',
    '<img src="data:;base64,eA=="><img src="/../own.png"><img src="//a.png">',
  ]);
  // A page that can't be read gives null and no rejection.
  expect(await buildPreviewArtifact({ id: '1', kind: 'html', local_path: '/p/gone.html' })).toBeNull();
});

it('tells what can be looked at by its name, and by its kind where it has no ending', () => {
  // All four have the kind "image", so the two false ones show that the kind doesn't overrule a
  // name: .bin and .env stay out, while the name without an ending falls back to its kind. The
  // upper-case .MD shows that case doesn't matter.
  const files = { '/report.bin': false, '/screenshot': true, '/notes.MD': true, '/.env': false };
  expect(
    Object.keys(files).map((local_path) => isPreviewableArtifact({ kind: 'image', local_path })),
  ).toEqual(Object.values(files));
});

it('reads the beginning of a text in whatever letters it was written, and its copy once it is gone', async () => {
  desktop({ '/old.csv': 'x', '/half.txt': 'aä' });
  const read = (url: string, most: number, copy?: string) => readPreviewText({ name: 'a', url, copy }, most);
  // In UTF-8 "aä" takes three bytes, so a limit of two cuts through the "ä". The broken half is
  // dropped instead of showing as a stray sign, and whole is false.
  expect(await read('file:///half.txt', 2)).toEqual({ text: 'a', whole: false });
  expect(await read('data:;base64,5GI=', 9)).toEqual({ text: 'äb', whole: true });
  expect(await read('file:///gone.txt', 9, 'data:,kept')).toEqual({ text: 'kept', whole: true });
  await expect(read('file:///gone.txt', 9)).rejects.toThrow('moved');
  await expect(read('data:;base64,AAA=', 9)).rejects.toThrow('can’t show this kind of file');
  await expect(read('', 9)).rejects.toThrow('moved');
});

it('asks no stranger for a picture before somebody opens it', async () => {
  const [own, far, here] = [
    'https://own.example/a.png',
    'https://far.example/?told=secret',
    'file:///gone.png',
  ];
  const find = (url: string, asked: boolean, copy?: string) =>
    mediaAddress({ name: 'a', url, copy }, { asked });
  expect([await find(own, false), await find(far, false), await find(far, true)]).toEqual([own, null, far]);
  // No computer is set up here, so the local file can't be read and its copy is tried. A copy at a
  // foreign address is held back just like a foreign original: null until asked.
  expect([await find(here, false, far), await find(here, true, far)]).toEqual([null, far]);
});

it('says of a picture that is too large that it is, and not that it is gone', async () => {
  // Refuses the whole file but answers a read with a limit, which is how a file that is there but
  // too large differs from one that is gone.
  const collabReadFileAsDataUrl = async (_: string, most?: number) => {
    if (!most) throw new Error('File is too large');
    return 'data:,x';
  };
  desktop({}, { collabReadFileAsDataUrl });
  await expect(mediaAddress({ name: 'a', url: 'file:///poster.png' })).rejects.toThrow('too large to show');
});

/**
 * A local document without an address or metadata; whatever a test passes in replaces these
 * defaults.
 */
const made = (more: Partial<TaskArtifact>) =>
  ({ id: 'a', name: 'a.md', url: '', type: 'document', file_hosted_type: 'local', ...more }) as TaskArtifact;

it('tells what a task left on this computer', () => {
  const page = made({ type: 'url', metadata: { port: 3000, location: '/x' } });
  const shell = made({ name: 'sh', type: 'terminal_session', metadata: { is_running: true, process_id: 7 } });
  const folder = made({ name: 'v1.2', type: 'other', metadata: { kind: 'folder' } });
  // The port wins over the location, a PDF isn't named twice, and the folder "v1.2" isn't taken
  // for a file with the ending "2".
  expect([page, made({}), made({ name: 'a.pdf', type: 'pdf' }), shell, folder].map(getSubtitle)).toEqual([
    'localhost:3000',
    'Document · MD',
    'PDF',
    'Terminal Session',
    'Directory',
  ]);
  expect(getStatusInfo(shell).label).toBe('Running (PID 7)');
  // Records of this computer's agents say only that it is here.
  expect(getLocationPath(made({ url: 'file:///a%20b.md', metadata: { location: 'local' } }))).toBe('/a b.md');
});

it('opens it as its record says, and says why it couldn’t', async () => {
  const localArtifactOpenInApp = vi.fn(async () => ({ success: true }));
  desktop({}, { localArtifactOpenInApp });
  expect(await openLocalArtifact(made({}))).toEqual({ success: false, error: 'No file location found' });
  await openLocalArtifact(
    made({ metadata: { location: '~/a', action_type: 'open_app', app_type: 'cursor' } }),
  );
  // The metadata arrives as one argument and unchanged, with "~" not yet expanded.
  expect(localArtifactOpenInApp.mock.calls).toEqual([
    [{ location: '~/a', action_type: 'open_app', app_type: 'cursor' }],
  ]);
  const collabOpenInNativeApp = vi.fn(async () => ({ success: true }));
  // The first way of opening rejects, so the success expected below can only come from
  // collabOpenInNativeApp.
  const broken = { localArtifactOpenInApp: () => Promise.reject(new Error('gone')), collabOpenInNativeApp };
  desktop({}, broken);
  vi.spyOn(console, 'error').mockImplementation(() => {});
  expect(await openLocalArtifact(made({ url: '/a.md' }))).toEqual({ success: true });
  expect(collabOpenInNativeApp.mock.calls).toEqual([['/a.md']]);
});

it('shows what is here and in the cloud once', () => {
  const cloud = { file_hosted_type: 'external' } as const;
  const merged = deduplicateArtifacts([
    made({ id: 'b', name: 'b', url: 'https://b', ...cloud }),
    made({ id: 'a1' }),
    made({ id: 'a2' }),
    made({ id: 'c', url: 'https://a', ...cloud }),
    made({ id: 'shop', name: 'Shop', url: 'https://shop', kind: 'app', type: 'other', ...cloud }),
  ]);
  // Of the two local records with the same name the later one, a2, stays, and it takes over the
  // cloud address of c. An app of type "other" comes out as "url".
  expect(merged.map(({ artifact, r2Url }) => [artifact.id, artifact.type, r2Url])).toEqual([
    ['a2', 'document', 'https://a'],
    ['b', 'document', undefined],
    ['shop', 'url', undefined],
  ]);
  const two = deduplicateArtifacts([
    made({ id: 'none', name: 'r.html', url: 'file:///r.html' }),
    made({ id: 'a', name: 'r.html', url: 'file:///p/a/r.html' }),
    made({ id: 'b', name: 'r.html', url: 'file:///p/b/r.html' }),
    made({ id: 'titled', name: 'Report', url: 'file:///p/a/r.html' }),
  ]);
  // "titled" replaces "a" because both lie at /p/a/r.html, while "b" lies in another folder and
  // stays. "none" has no folder in its address, only the shared name, and is dropped.
  expect(two.map(({ artifact }) => artifact.id)).toEqual(['titled', 'b']);
  const titled = [
    made({ id: 'here', name: 'Report', url: 'file:///p/a%20b.md' }),
    made({ id: 'nowhere', name: 'Offers 1/2', url: 'file:///Offers%201%2F2' }),
  ];
  // The name comes from the address and the record's own name becomes the title. A slash inside a
  // name, escaped as %2F, must not cut "Offers 1/2" down to "2".
  expect(filesOfTask(titled)).toMatchObject([
    { name: 'a b.md', title: 'Report' },
    { name: 'Offers 1/2', title: 'Offers 1/2' },
  ]);
});
