/*
 * Checks madeFilesNow against a mocked daemon, once with an answer and once without a connection.
 * The first case covers files that were renamed, moved or removed, and entries that must pass
 * through untouched; the second expects the list back unchanged.
 */
import { expect, test, vi } from 'vitest';
import { TaskArtifact } from '@/common/records/ai-agent-task';
import { readAs } from '@/common/records/schema';
import { askDaemon } from '@/src/quarn-client/ask-daemon';
import { madeFilesNow } from './made-files';

vi.mock('@/src/quarn-client/ask-daemon');

test('files of an AI task are shown where they lie now, and all of them where nobody can tell', async () => {
  const made = [
    { name: 'Preise.html', url: 'file:///work/Für Paare/Preise.html' },
    { name: 'Unser Vertrag', url: 'file:///work/vertrag.md' },
    { name: 'alt.md', url: 'file:///work/alt.md' },
    { name: 'Notiz', url: 'file:///Notiz' },
    { name: 'seite', url: 'https://example.com', file_hosted_type: 'external' },
  ].map((file) => readAs(TaskArtifact, { id: file.name, file_hosted_type: 'local', ...file })!);
  // Addresses come back percent-encoded, as with the "ü" and the space in "Für Paare", so they are
  // decoded to compare them as readable text.
  const shown = async () => (await madeFilesNow(made)).map(({ name, url }) => [name, decodeURI(url)]);

  // One place per file asked about, in the same order; null means gone. There are only three, as
  // "Notiz" must not be asked about: a fourth question would find no place here, and the file
  // would vanish from the result.
  const places = ['/work/Für Paare/Pakete.html', '/work/recht/vertrag.md', null];
  vi.mocked(askDaemon).mockResolvedValue({ ok: true, status: 200, data: { places } } as never);
  // "Preise.html" takes its new file name because its name was the file's own, while the title
  // "Unser Vertrag" stays although its file moved.
  expect(await shown()).toEqual([
    ['Pakete.html', 'file:///work/Für Paare/Pakete.html'],
    ['Unser Vertrag', 'file:///work/recht/vertrag.md'],
    ['Notiz', 'file:///Notiz'],
    ['seite', 'https://example.com'],
  ]);
  const error = { code: 'not_connected', message: 'Brimlet Code daemon not running.' };
  vi.mocked(askDaemon).mockResolvedValue({ ok: false, status: 0, error } as never);
  expect(await madeFilesNow(made)).toEqual(made);
});
